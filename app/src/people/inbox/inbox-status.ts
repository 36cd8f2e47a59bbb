import type { CopyOpener } from './open-copies.ts';
import type { InboxReading } from './read-inbox.ts';
import type { RelayReader } from './read-relay.ts';

/** Why the inbox does not bring everything at the moment. Buttons go by the code, people read the text. */
export type InboxStatus = {
  readonly code:
    | 'networkOff'
    | 'off'
    | 'offline'
    | 'connecting'
    | 'otherWindow'
    | 'noRelays'
    | 'relaysUnchecked'
    | 'signerRefused'
    | 'signerCannot'
    | 'signerAway'
    | 'moreWaiting'
    | 'incomplete'
    | 'notSaved';
  readonly text: string;
};

type Code = InboxStatus['code'];

/** How things stand, as far as that keeps messages away. */
export type InboxState = Pick<InboxReading, 'isElsewhere' | 'published'> & {
  readonly mayUseRelays: boolean;
  /** The person's choice for this device. */
  readonly isOn: boolean;
  readonly isOnline: boolean;
  readonly relays: readonly RelayReader['state'][];
  /** `cannot`: it does not decrypt. */
  readonly signer: CopyOpener['signer'] | 'cannot';
  readonly isSaved: boolean;
};

const TEXTS: Readonly<Record<Code, string>> = {
  networkOff: 'Nostr networking is off. Turn it on in Settings › Account.',
  off: 'Your Nostr inbox is off on this device.',
  offline: 'Offline. New messages arrive when you reconnect.',
  otherWindow: 'Nostr messages are open in another Quendle tab.',
  signerCannot: 'This signer is unavailable for Nostr messages in People.',
  noRelays: 'Set up your Nostr inbox to get messages.',
  relaysUnchecked: 'Your Nostr inbox could not be checked. Quendle keeps trying.',
  signerRefused: 'Allow Quendle to decrypt Nostr messages in your signer, then try again.',
  connecting: 'Connecting to your Nostr inbox…',
  notSaved: 'Some messages could not be saved on this device.',
  signerAway: 'Your signer does not answer. New messages show once it does.',
  moreWaiting: 'Some encrypted copies are waiting on the relays. Refresh after this batch opens.',
  incomplete: 'Some inbox relays did not confirm their history. Messages from those relays could be missing.',
};

const NOT_LET_IN = 'Some inbox relays require authentication. Messages from those relays could be missing.';

/** What the person can do about it. */
export const INBOX_ACTIONS: Readonly<Partial<Record<Code, string>>> = {
  off: 'Turn on',
  noRelays: 'Set up',
  relaysUnchecked: 'Try again',
  signerRefused: 'Try again',
  signerAway: 'Try again',
  moreWaiting: 'Refresh',
  incomplete: 'Refresh',
};

/** The one thing that the person hears of, or null when all is well. */
export function peopleInboxStatus(state: InboxState): InboxStatus | null {
  const { mayUseRelays, isOn, isOnline, isElsewhere, published, relays, signer, isSaved } = state;
  const isAny = (...wanted: typeof relays) => relays.some((each) => wanted.includes(each));
  const stands: readonly (readonly [Code, boolean])[] = [
    ['networkOff', !mayUseRelays],
    ['off', !isOn],
    ['offline', !isOnline],
    ['otherWindow', isElsewhere],
    ['signerCannot', signer === 'cannot'],
    ['noRelays', published === 'none'],
    ['relaysUnchecked', published === 'unchecked'],
    ['signerRefused', signer === 'refuses'],
    ['connecting', published === 'asking'],
    ['notSaved', !isSaved],
    ['signerAway', signer === 'silent'],
    ['moreWaiting', isAny('full')],
    ['incomplete', isAny('silent', 'unknown')],
  ];
  const code = stands.find(([, holds]) => holds)?.[0];
  if (!code) return null;
  return { code, text: code === 'incomplete' && isAny('unknown') ? NOT_LET_IN : TEXTS[code] };
}
