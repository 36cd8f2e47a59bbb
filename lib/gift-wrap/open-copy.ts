import type { NostrEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { BOX_ANSWER_KIND, isInvitation, type Rumor, readOrdinaryText, readRumor, readSeal } from './layers.ts';
import type { OrdinaryMessage } from './ordinary-message.ts';
import { endOf, isExpiredByTag } from './strict-event.ts';

export type CopyReader = {
  readonly account: string;
  /** The signer's NIP-44. Whatever it rejects with comes out of `openInboxCopy` as it is: it says nothing about the message. */
  decrypt(author: string, payload: string): Promise<string>;
  isBlocked(pubkey: string): boolean;
  /** Whole seconds. A signer may take minutes. */
  now(): number;
};

export type OpenedCopy =
  | { readonly kind: 'text'; readonly message: OrdinaryMessage }
  | { readonly kind: 'invitation'; readonly rumor: Rumor }
  /** Of a box at home. Whoever has asked one knows what it is about. */
  | { readonly kind: 'answer'; readonly rumor: Rumor }
  /** By this person, or also for them. It may be opened again when they are no longer blocked. */
  | { readonly kind: 'blocked'; readonly pubkey: string }
  /** Forged, damaged, over, or of a kind that this program does not show: it will never be anything else. */
  | { readonly kind: 'nothing' };

const NOTHING: OpenedCopy = { kind: 'nothing' };

/** Opens what `readGiftWrap` has let pass. It asks the signer twice, and once when the author is blocked. */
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

  // each layer may say when the message ends
  const ends = [wrap, seal, rumor].map(endOf).filter((end) => end !== undefined);
  return { kind: 'text', message: ends.length > 0 ? { ...message, expiresAt: Math.min(...ends) } : message };
}
