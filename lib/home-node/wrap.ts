/*
 * Packs a message into two encrypted layers and opens it again. The sender signs the inner layer,
 * the seal, while a key made for one event signs the outer one, the wrap. Opening checks the wrap
 * before decrypting it and the seal before decrypting the message, and gives null as soon as
 * something does not fit. Both directions rely on one date shared by all three parts.
 */
import { hasExactly, isHexKey, isRecord } from '../check.ts';
import { wipe } from '../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { GIFT_WRAP_KIND, SEAL_KIND } from '../gift-wrap/layers.ts';
import { eventId, type NostrEvent, signEvent } from '../nostr/event.ts';
import { parseJson } from '../parse-json.ts';
import { AHEAD_SECONDS, readNodeEvent, readSeconds, soleTag } from './node-event.ts';

/**
 * A message between a device and a room's authority through the node, before the device is admitted. It is a gift wrap like
 * those of private messages, but with its true date, and valid for ten minutes. The node sees its recipient, but not its
 * sender.
 */
export type NodeMessage = Omit<NostrEvent, 'sig'>;

export const LONGEST_WAIT_SECONDS = 600;
const LONGEST_WRAP = 65_536;
const LONGEST_SEAL = 49_152;
const MESSAGE_FIELDS = ['id', 'kind', 'created_at', 'tags', 'content', 'pubkey'];

export type NewNodeMessage = {
  readonly kind: number;
  readonly content: object;
  readonly senderSk: Uint8Array;
  readonly recipient: string;
  readonly createdAt: Seconds;
  readonly expiresAt: Seconds;
};

/** `id` is the id of the message inside, which the answer names. */
export function wrapNodeMessage(message: NewNodeMessage): { readonly id: string; readonly event: NostrEvent } {
  const { kind, content, senderSk, recipient, createdAt: created_at, expiresAt } = message;
  const fields = { kind, created_at, tags: [], content: JSON.stringify(content), pubkey: publicKeyOf(senderSk) };
  const id = eventId(fields);
  // The message carries its id but no signature of its own; the signature of the seal around it
  // stands for both.
  const sealed = sealFor(recipient, senderSk, { ...fields, id });
  const seal = signEvent({ kind: SEAL_KIND, created_at, tags: [], content: sealed }, senderSk);
  // `unwrapNodeMessage` accepts exactly these two tags, so a further one would make the wrap
  // unreadable for the recipient.
  const tags = [
    ['p', recipient],
    ['expiration', String(expiresAt)],
  ];
  // One key both encrypts and signs the wrap, since the recipient derives the decryption key from
  // the wrap's `pubkey`. It can be wiped only after signing.
  const onceSk = newSecretKey();
  const wrapped = sealFor(recipient, onceSk, seal);
  const event = signEvent({ kind: GIFT_WRAP_KIND, created_at, tags, content: wrapped }, onceSk);
  wipe(onceSk);
  return { id, event };
}

export function unwrapNodeMessage(
  value: unknown,
  recipientSk: Uint8Array,
  now: Seconds,
): { readonly message: NodeMessage; readonly expiresAt: Seconds } | null {
  const wrap = readNodeEvent(value, LONGEST_WRAP);
  if (wrap?.kind !== GIFT_WRAP_KIND || wrap.tags.length !== 2) return null;
  const { created_at: createdAt } = wrap;
  const expiresAt = readSeconds(soleTag(wrap, 'expiration'));
  if (soleTag(wrap, 'p') !== publicKeyOf(recipientSk) || expiresAt === null) return null;
  // With a clock at 10000, a wrap dated from 9400 to 10030 passes. One dated 9500 may expire from
  // 10001 to 10100.
  if (createdAt < now - LONGEST_WAIT_SECONDS || createdAt > now + AHEAD_SECONDS) return null;
  if (expiresAt <= now || expiresAt > createdAt + LONGEST_WAIT_SECONDS) return null;

  // If decryption fails, `open` gives undefined, which `readNodeEvent` turns into null.
  const seal = readNodeEvent(open(wrap, recipientSk), LONGEST_SEAL);
  if (seal?.kind !== SEAL_KIND || seal.tags.length > 0 || seal.created_at !== createdAt) return null;
  const message = readMessage(open(seal, recipientSk), seal);
  return message && { message, expiresAt };
}

function readMessage(value: unknown, seal: NostrEvent): NodeMessage | null {
  if (!isRecord(value) || !hasExactly(value, MESSAGE_FIELDS)) return null;
  const { id, kind, content, tags } = value;
  if (!isHexKey(id) || typeof kind !== 'number' || typeof content !== 'string') return null;
  if (!Array.isArray(tags) || tags.length > 0) return null;
  // The author named inside must be the signer of the seal, or a sender could put another's key
  // into the message.
  if (value.pubkey !== seal.pubkey || value.created_at !== seal.created_at) return null;
  const fields = { kind, created_at: seal.created_at, tags: [], content, pubkey: seal.pubkey };
  // The id is computed again from the checked fields, so an id that belongs to other content is
  // refused.
  return eventId(fields) === id ? { id, ...fields } : null;
}

function sealFor(recipient: string, secretKey: Uint8Array, what: object): string {
  const key = conversationKey(secretKey, recipient);
  const content = encryptNip44(JSON.stringify(what), key);
  wipe(key);
  return content;
}

/** Undefined for a message that is not for the owner of the key. */
function open({ pubkey, content }: NostrEvent, secretKey: Uint8Array): unknown {
  try {
    // Yields the same key as `sealFor`, from the opposite halves of the two key pairs.
    const key = conversationKey(secretKey, pubkey);
    const text = decryptNip44(content, key);
    wipe(key);
    return parseJson(text);
  } catch {
    return undefined;
  }
}
