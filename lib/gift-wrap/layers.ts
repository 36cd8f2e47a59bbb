import { isRecord } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import { eventId, type NostrEvent } from '../nostr/event.ts';
import type { OrdinaryMessage } from './ordinary-message.ts';
import { endOf, isExpiredByTag, isNip44Payload, readersOf, readStrictEvent } from './strict-event.ts';

/**
 * A private message travels in three layers (NIP-17, NIP-59). The rumor is the message. It is unsigned, so that readers cannot
 * prove to others who wrote it. The seal around it is signed by the author and encrypted for one reader. The gift wrap around
 * both is signed by a key that is used once, so relays see only its reader.
 */
export const RUMOR_KIND = 14;
export const SEAL_KIND = 13;
export const GIFT_WRAP_KIND = 1059;
/** The answers of a person's own box at home travel in the same way. */
export const BOX_ANSWER_KIND = 24_645;

/** Shared projects and their logos travel in gift wraps, too. They have a label and are not messages. */
export const PROJECT_LABEL = 'quendle.projects.v1';
export const LOGO_LABEL = 'quendle.project-logo.v1';

export type Rumor = Omit<NostrEvent, 'sig'>;

/** The tag of an invitation to a private chat. Other programs show such a message as the link that it contains. */
export const INVITATION_TAG = 'quendle-invitation';

/** Other people's clocks may be ahead. A message from the future is shown when its time has come. */
const LARGEST_LEAD_SECONDS = 24 * 60 * 60;
/** A placeholder where `readStrictEvent` expects a signature. */
const NO_SIGNATURE = '0'.repeat(128);

const isTimely = (event: Pick<NostrEvent, 'created_at' | 'tags'>, now: Seconds) =>
  event.created_at <= now + LARGEST_LEAD_SECONDS && !isExpiredByTag(event, now);

/** Reads a gift wrap from a relay connection, which has checked the signature. */
export function readGiftWrap(event: NostrEvent, account: string, now: Seconds): NostrEvent | null {
  const wrap = readStrictEvent(event, () => true);
  if (wrap?.kind !== GIFT_WRAP_KIND || !isTimely(wrap, now) || !isNip44Payload(wrap.content)) return null;
  if (wrap.tags.some(([name, label]) => name === 'l' && (label === PROJECT_LABEL || label === LOGO_LABEL))) return null;
  const readers = readersOf(wrap);
  return readers?.length === 1 && readers[0] === account ? wrap : null;
}

/** A seal may have only an expiration tag, because any other would reveal something about the message. */
export function readSeal(value: unknown, now: Seconds): NostrEvent | null {
  const seal = readStrictEvent(value);
  if (seal?.kind !== SEAL_KIND || !isTimely(seal, now) || !isNip44Payload(seal.content)) return null;
  return seal.tags.length === 0 || (seal.tags.length === 1 && endOf(seal) !== undefined) ? seal : null;
}

/** `author` is the key that signed the seal. A message in another person's name is forged. */
export function readRumor(
  value: unknown,
  author: string,
  account: string,
  now: Seconds,
  kind = RUMOR_KIND,
): Rumor | null {
  if (!isRecord(value)) return null;
  const { sig } = value;
  // other programs write an empty signature
  if (sig !== undefined && sig !== '') return null;
  const event = readStrictEvent({ ...value, sig: NO_SIGNATURE }, (event) => eventId(event) === event.id);
  if (event?.kind !== kind || event.pubkey !== author || !isTimely(event, now)) return null;
  if (isInvitation(event) && 'sig' in value) return null;

  const readers = readersOf(event);
  if (!readers?.length || ![event.pubkey, ...readers].includes(account)) return null;
  const { sig: _none, ...rumor } = event;
  return rumor;
}

export const isInvitation = ({ tags }: Pick<NostrEvent, 'tags'>): boolean =>
  tags.some(([name]) => name === INVITATION_TAG);

/** The message as one of its members sees it. */
export function readOrdinaryText(rumor: Rumor, account: string): OrdinaryMessage {
  const { id, pubkey: author, created_at: sentAt, content: text } = rumor;
  const members = [...new Set([author, ...(readersOf(rumor) ?? [])])].sort();
  const expiresAt = endOf(rumor);
  const peer = members.length === 2 ? members.find((member) => member !== account) : undefined;
  return { id, author, sentAt, text, members, ...(expiresAt !== undefined && { expiresAt }), ...(peer && { peer }) };
}
