import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections } from '../../../lib/ui/menu.tsx';
import type { PersonPicture } from '../pictures/people-pictures.ts';
import { type NetworkChoice, signInLabel } from './network/network-texts.ts';
import { PersonAvatar } from './profile/person-avatar.tsx';
import { shortNpub } from './short-npub.ts';

export type AccountModel = {
  /** Null while nobody has signed in on this device. */
  readonly pubkey: string | null;
  /** Whether the person's signer is at hand. After a restart a pasted key is not. */
  readonly connected: boolean;
  readonly name: string | null;
  readonly picture: PersonPicture | null;
  /** What the account may reach. */
  readonly network: NetworkChoice;
};

export type AccountActions = {
  signIn(): void;
  signOut(): void;
  switchPersona(): void;
  openAccount(): void;
  openSettings(): void;
};

/** Who the person is, at the foot of the rail, with what they can do about it. */
export function drawAccount(element: HTMLElement, model: AccountModel, actions: AccountActions): void {
  const { pubkey, network } = model;
  render(
    pubkey === null ? (
      <button id="homeSignIn" class="rail-button" type="button" onClick={actions.signIn}>
        <Icon name="signin" />
        {signInLabel(network)}
      </button>
    ) : (
      <Person {...model} pubkey={pubkey} actions={actions} />
    ),
    element,
  );
}

type PersonProps = AccountModel & { readonly pubkey: string; readonly actions: AccountActions };

function Person({ pubkey, connected, name, picture, actions }: PersonProps) {
  const { signIn, signOut, switchPersona, openAccount, openSettings } = actions;
  const key = shortNpub(pubkey);
  const sections = (): MenuSections => [
    [{ label: name ?? 'Your Nostr account', detail: connected ? key : `${key} · Not connected`, run: openAccount }],
    [
      ...(connected ? [] : [{ label: 'Sign in again', run: signIn }]),
      { label: 'Switch persona…', run: switchPersona },
      { label: 'Settings…', run: openSettings },
    ],
    [{ label: 'Sign out', run: signOut }],
  ];
  return (
    <MenuButton
      id="accountMenu"
      class="icon-button account-button"
      label={`Account of ${name ?? key}${connected ? '' : ', not connected'}`}
      sections={sections}
    >
      <PersonAvatar pubkey={pubkey} name={name ?? key} picture={picture} />
      {!connected && <span class="account-away" />}
    </MenuButton>
  );
}
