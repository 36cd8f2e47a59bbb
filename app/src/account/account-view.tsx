import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { type NetworkChoice, networkLabel, signInLabel } from './network/network-texts.ts';
import { PersonAvatar } from './profile/person-avatar.tsx';
import { shortNpub } from './short-npub.ts';

export type AccountModel = {
  /** Null while nobody has signed in on this device. */
  readonly pubkey: string | null;
  /** Whether the person's signer is at hand. After a restart a pasted key is not. */
  readonly connected: boolean;
  readonly name: string | null;
  /** An address, or null. */
  readonly picture: string | null;
  /** What the account may reach. */
  readonly network: NetworkChoice;
};

export type AccountActions = {
  signIn(): void;
  signOut(): void;
  switchPersona(): void;
  openRelays(): void;
  openNetwork(): void;
};

/** Who the person is, at the foot of the rail, with what they can do about it. */
export function drawAccount(element: HTMLElement, model: AccountModel, actions: AccountActions): void {
  const { pubkey } = model;
  render(
    pubkey === null ? <Nobody {...model} actions={actions} /> : <Person {...model} pubkey={pubkey} actions={actions} />,
    element,
  );
}

type MenuProps = Pick<AccountModel, 'network'> & { readonly actions: AccountActions };

const Nobody = (props: MenuProps) => (
  <>
    <button
      class="icon-button account-button"
      type="button"
      popovertarget="accountMenu"
      aria-label="Connections"
      title="Connections"
    >
      <Icon name="relay" />
    </button>
    <div id="accountMenu" class="menu" popover>
      <Connections {...props} />
    </div>
    <button id="homeSignIn" class="account-sign-in" type="button" onClick={props.actions.signIn}>
      {signInLabel(props.network)}
    </button>
  </>
);

/** They are there without an account, too. */
const Connections = ({ network, actions }: MenuProps) => (
  <>
    <button type="button" onClick={choose(actions.openRelays)}>
      Relays
    </button>
    <button id="homeAccountNetwork" type="button" onClick={choose(actions.openNetwork)}>
      {networkLabel(network)}
    </button>
  </>
);

const choose = (action: () => void) => (event: MouseEvent) => {
  (event.currentTarget as HTMLElement).closest<HTMLElement>('[popover]')?.hidePopover();
  action();
};

type PersonProps = AccountModel & { readonly pubkey: string; readonly actions: AccountActions };

function Person({ pubkey, connected, name, picture, network, actions }: PersonProps) {
  const key = shortNpub(pubkey);
  return (
    <>
      <button
        class="icon-button account-button"
        type="button"
        popovertarget="accountMenu"
        aria-label={`Account of ${name ?? key}${connected ? '' : ', not connected'}`}
      >
        <PersonAvatar pubkey={pubkey} name={name ?? key} picture={picture} />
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
        <button type="button" onClick={choose(actions.switchPersona)}>
          Switch persona…
        </button>
        <Connections network={network} actions={actions} />
        <button type="button" onClick={choose(actions.signOut)}>
          Sign out
        </button>
      </div>
    </>
  );
}
