import { render } from 'preact';
import { avatarColourIndex, avatarInitial } from '../ui/room-avatar.tsx';
import { shortNpub } from './short-npub.ts';

export type AccountModel = {
  /** Null while nobody has signed in on this device. */
  readonly pubkey: string | null;
  /** Whether the person's signer is at hand. After a restart a pasted key is not. */
  readonly connected: boolean;
  readonly name: string | null;
};

export type AccountActions = { signIn(): void; signOut(): void };

/** Who the person is, at the foot of the rail, with what they can do about it. */
export function drawAccount(element: HTMLElement, model: AccountModel, actions: AccountActions): void {
  const { pubkey } = model;
  render(
    pubkey === null ? (
      <button id="homeSignIn" class="account-sign-in" type="button" onClick={actions.signIn}>
        Sign in
      </button>
    ) : (
      <Person {...model} pubkey={pubkey} actions={actions} />
    ),
    element,
  );
}

type PersonProps = AccountModel & { readonly pubkey: string; readonly actions: AccountActions };

function Person({ pubkey, connected, name, actions }: PersonProps) {
  const key = shortNpub(pubkey);
  const choose = (action: () => void) => (event: MouseEvent) => {
    (event.currentTarget as HTMLElement).closest<HTMLElement>('[popover]')?.hidePopover();
    action();
  };
  return (
    <>
      <button
        class="icon-button account-button"
        type="button"
        popovertarget="accountMenu"
        aria-label={`Account of ${name ?? key}${connected ? '' : ', not connected'}`}
      >
        <span class="room-avatar" data-colour={avatarColourIndex(pubkey)} aria-hidden="true">
          {avatarInitial(name ?? key)}
        </span>
        {!connected && <span class="account-away" />}
      </button>
      <div id="accountMenu" class="menu" popover>
        <p class="account-person">
          <strong dir="auto">{name ?? 'Your Nostr account'}</strong>
          <span>{key}</span>
          {!connected && <span>Not connected. Your rooms go on for now.</span>}
        </p>
        {!connected && (
          <button type="button" onClick={choose(actions.signIn)}>
            Sign in again
          </button>
        )}
        <button type="button" onClick={choose(actions.signOut)}>
          Sign out
        </button>
      </div>
    </>
  );
}
