import type { AccountNetwork } from './account-network.ts';
import { SYNC } from './sync-texts.ts';

export type NetworkChoice = Pick<AccountNetwork, 'nostr'>;

export const networkLabel = ({ nostr }: NetworkChoice): string =>
  `Account network: ${nostr ? 'Nostr' : 'private invitations'}`;

/** The button that signs in. Without public relays there is no account to follow, only a signer to connect. */
export const signInLabel = ({ nostr }: NetworkChoice): string => (nostr ? 'Sign in' : 'Connect signer');

/** What the choice means for the person. */
export const networkStatus = ({ nostr }: NetworkChoice): string =>
  nostr
    ? 'Nostr enabled. Public relays can observe account and contact keys, timing and use of Quendle. Saved profile and ' +
      'sync preferences apply.'
    : `${SYNC.paused.text} Contacts, public profiles and ordinary relay rooms are paused. Your signer, private groups ` +
      'and paired nodes remain available.';

/** Tells a person why their room has just gone from the screen. */
export const roomClosed = ({ nostr }: NetworkChoice): string =>
  nostr
    ? 'Account network changed. Reopen this room to reconnect. Drafts and pending changes are kept.'
    : SYNC.paused.text;
