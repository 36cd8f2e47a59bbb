import type { InboxStatus } from '../inbox/inbox-status.ts';

/** Why nothing can be written now, and what the person can do about it. */
export type MessageAvailability = { readonly text: string; readonly action?: string };

const SIGNED_OUT: MessageAvailability = { text: 'Sign in with Nostr to send messages.' };

/** What else is wrong with an inbox keeps nobody from writing. */
const OBSTACLES: Readonly<Partial<Record<InboxStatus['code'], MessageAvailability>>> = {
  networkOff: { text: 'Nostr networking is off. Turn it on in Settings › Account.', action: 'Open Settings' },
  signerCannot: { text: 'Your signer can’t encrypt messages, so it can’t send them from here.' },
  off: { text: 'Your Nostr inbox is off on this device.', action: 'Turn on inbox' },
  otherWindow: { text: 'Nostr messages are open in another Quendle tab.' },
  noRelays: { text: 'Set up your Nostr inbox before you send, so replies can reach you.', action: 'Set up' },
};

/** Null when messages can be written. `status` is that of the account's inbox; undefined while nobody is signed in. */
export function messageAvailability(status: InboxStatus | null | undefined): MessageAvailability | null {
  if (status === undefined) return SIGNED_OUT;
  return (status && OBSTACLES[status.code]) ?? null;
}
