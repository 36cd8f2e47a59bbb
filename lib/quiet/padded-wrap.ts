import { isHexKey, isRecord } from '../check.ts';
import { randomBytes, toHex, utf8, wipe } from '../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { parseJson } from '../parse-json.ts';

/*
 * Hides a signed event in a wrap that looks like every other of its size:
 *
 *     kind 1059, signed by a key that is used once, dated back, addressed to a key that only the room knows
 *       {"e": the event, "pad": letters up to the fixed size}
 */

export const GIFT_WRAP = 1059;
/** How far back a wrap may be dated, to hide when it was sent. */
export const DATED_BACK_SECONDS = 2 * 24 * 60 * 60;

const DEFAULT_BUCKET = 768;
const PADDING = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';

export type Wrapping = {
  readonly now: Seconds;
  /** The number of bytes that every wrap contains. */
  readonly bucket?: number;
  /** Counted from the date on the wrap. */
  readonly ttlSeconds?: Seconds;
};

export class GiftWrapTooLongError extends Error {
  override readonly name = 'GiftWrapTooLongError';
  readonly length: number;
  readonly bucket: number;

  constructor(length: number, bucket: number) {
    super(`rumor serialises to ${length} bytes, bucket is ${bucket}`);
    this.length = length;
    this.bucket = bucket;
  }
}

/** `recipient` is a public key. */
export function sealGiftWrap(inner: NostrEvent, recipient: string, { now, bucket, ttlSeconds }: Wrapping): NostrEvent {
  const text = JSON.stringify({ e: inner, pad: padding(missingIn(inner, bucket)) });
  const created_at = datedBack(now);
  const expiration = ttlSeconds === undefined ? [] : [['expiration', String(created_at + ttlSeconds)]];
  const onceKey = newSecretKey();
  const shared = conversationKey(onceKey, recipient);
  try {
    const content = encryptNip44(text, shared);
    return signEvent({ kind: GIFT_WRAP, created_at, tags: [['p', recipient], ...expiration], content }, onceKey);
  } finally {
    wipe(onceKey);
    wipe(shared);
  }
}

/** Returns how many bytes are left beside the event. Throws when it does not fit. */
export function missingIn(inner: NostrEvent, bucket = DEFAULT_BUCKET): number {
  const { length } = utf8(JSON.stringify({ e: inner, pad: '' }));
  if (length > bucket) throw new GiftWrapTooLongError(length, bucket);
  return bucket - length;
}

/** A wrap without a message. Only holders of the room's keys can tell it from the others. */
export function sealDecoyGiftWrap(kind: number, wrapping: Wrapping): NostrEvent {
  const content = encryptNip44('0', conversationKey(newSecretKey(), publicKeyOf(newSecretKey())));
  const tags = [['d', toHex(randomBytes(32))]];
  const inner = signEvent({ kind, created_at: datedBack(wrapping.now), tags, content }, newSecretKey());
  return sealGiftWrap(inner, publicKeyOf(newSecretKey()), wrapping);
}

/** Throws when the wrap is for another key, or its contents are invalid. The caller checks the author of the event inside. */
export function openGiftWrap({ kind, pubkey, content }: NostrEvent, recipientSk: Uint8Array): NostrEvent {
  if (kind !== GIFT_WRAP || !isHexKey(pubkey)) throw new Error('not a gift wrap');
  const shared = conversationKey(recipientSk, pubkey);
  try {
    const opened = parseJson(decryptNip44(content, shared));
    const inner = isRecord(opened) ? readEvent(opened.e) : null;
    if (!inner) throw new Error('no inner event');
    if (!verifyEventUncached(inner)) throw new Error('bad inner signature');
    return inner;
  } finally {
    wipe(shared);
  }
}

const padding = (length: number): string =>
  Array.from(randomBytes(length), (byte) => PADDING[byte % PADDING.length]).join('');

function datedBack(now: Seconds): Seconds {
  const fraction = new DataView(randomBytes(4).buffer).getUint32(0) / 2 ** 32;
  return now - Math.floor(fraction * DATED_BACK_SECONDS);
}
