import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { BOX_ANSWER_KIND, isInvitation, type Rumor, readOrdinaryText, readRumor, readSeal } from './layers.ts';
import type { OrdinaryMessage } from './ordinary-message.ts';
import { endOf, isExpiredByTag } from './strict-event.ts';

export type CopyReader = {
  readonly account: string;
  /** The signer's NIP-44 decryption. `openInboxCopy` passes its errors on unchanged, because they say nothing about the message. */
  decrypt(author: string, payload: string): Promise<string>;
  isBlocked(pubkey: string): boolean;
  /** Read anew each time, because a signer may take minutes. */
  now(): Seconds;
};

export type OpenedCopy =
  | { readonly kind: 'text'; readonly message: OrdinaryMessage }
  | { readonly kind: 'invitation'; readonly rumor: Rumor }
  /** An answer of a box at home. The code that asked the box knows the question. */
  | { readonly kind: 'answer'; readonly rumor: Rumor }
  /** The message is by this person, or also for them. It can be opened again after unblocking. */
  | { readonly kind: 'blocked'; readonly pubkey: string }
  /** Forged, damaged, expired, or of a kind that this program does not show. This never changes. */
  | { readonly kind: 'nothing' };

const NOTHING: OpenedCopy = { kind: 'nothing' };

/** Opens a copy that `readGiftWrap` has accepted. It asks the signer twice, but only once when the author is blocked. */
export async function openInboxCopy(wrap: NostrEvent, reader: CopyReader): Promise<OpenedCopy> {
  const { account, decrypt, isBlocked, now } = reader;
  const blocked = (people: readonly string[]) => people.find((pubkey) => pubkey !== account && isBlocked(pubkey));

  const seal = readSeal(parseJson(await decrypt(wrap.pubkey, wrap.content)), now());
  if (!seal) return NOTHING;
  if (blocked([seal.pubkey])) return { kind: 'blocked', pubkey: seal.pubkey };

  const inner = parseJson(await decrypt(seal.pubkey, seal.content));
  const answer = readRumor(inner, seal.pubkey, account, now(), BOX_ANSWER_KIND);
  if (answer) return { kind: 'answer', rumor: answer };
  const rumor = readRumor(inner, seal.pubkey, account, now());
  if (!rumor || isExpiredByTag(wrap, now())) return NOTHING;
  const message = readOrdinaryText(rumor, account);
  const pubkey = blocked(message.members);
  if (pubkey) return { kind: 'blocked', pubkey };
  if (isInvitation(rumor)) return { kind: 'invitation', rumor };

  // each layer may have an expiration
  const ends = [wrap, seal, rumor].map(endOf).filter((end) => end !== undefined);
  return { kind: 'text', message: ends.length > 0 ? { ...message, expiresAt: Math.min(...ends) } : message };
}
