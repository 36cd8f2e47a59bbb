/*
 * Holds the status messages about rooms that follow an account, each paired with a kind: problem,
 * progress or done. Fixed messages sit in one constant object, while those that depend on counts
 * are built by functions, one of which ends with the text of the other. The network texts take
 * over the wording of the paused status, once alone and once with more sentences after it, so it
 * has to stay complete sentences.
 */
import type { Status } from '../../shell/status-line.ts';

const problem = (text: string): Status => ({ kind: 'problem', text });
const progress = (text: string): Status => ({ kind: 'progress', text });
const done = (text: string): Status => ({ kind: 'done', text });

/** What the person reads about the rooms that follow their account. */
export const SYNC = {
  cannotEncrypt: problem(
    'Rooms are saved for this account in this browser only: this signer does not support NIP-44 encryption.',
  ),
  stillQueued: progress('Some room changes are not synced. Retry when your signer and relays are available.'),
  looking: progress('Looking for your encrypted room bookmarks. Relay availability determines what can be restored.'),
  loaded: done(
    'Encrypted room bookmarks loaded. Opening a room may still need an online member to let this device in.',
  ),
  refused: problem(
    'Your signer refused to decrypt your room bookmarks. Allow NIP-44 decryption for Quendle in your signer, then ' +
      'retry room sync.',
  ),
  someUnread: problem(
    'Your signer could not decrypt some room bookmarks. Allow NIP-44 decryption for Quendle, then retry room sync.',
  ),
  savedHereOnly: problem('Saved in this browser only. Use a signer with NIP-44 encryption to sync your rooms.'),
  saving: progress('Saving encrypted room bookmarks… Your signer may ask for approval.'),
  accepted: done(
    'Room bookmarks accepted by a relay, encrypted to your Nostr key. Sign in with the same key on another device to ' +
      'find them.',
  ),
  notConfirmed: problem(
    'Saved in this browser, but sync was not confirmed. Retry room sync when your signer and relays are available.',
  ),
  paused: done(
    'Private invitations: public account sync is paused. Local rooms and pending changes are kept. Enable Nostr in ' +
      'Account network to sync them.',
  ),
} as const;

/**
 * Any count but 1 gets an "s": 1 gives "1 room", 0 gives "0 rooms". It suits only nouns with that
 * plural.
 */
const counted = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`;

/**
 * Zero has a sentence of its own. It tells only what was loaded from the relays, and does not
 * claim that the account has no rooms.
 */
export const upToDate = (rooms: number): Status =>
  done(
    rooms > 0
      ? `Up to date: ${counted(rooms, 'room')} on your account.`
      : 'No room bookmarks were loaded from the configured relays.',
  );

/**
 * For 1 change and 3 rooms: "Put back 1 room change your relays had lost. Up to date: 3 rooms on
 * your account."
 */
export const putBack = (changes: number, rooms: number): Status =>
  done(`Put back ${counted(changes, 'room change')} your relays had lost. ${upToDate(rooms).text}`);
