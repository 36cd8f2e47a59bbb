/*
 * Turns an event into an encrypted record and back. Sealing writes the event and its flags as
 * JSON, encrypts that for one stream key and files it under a key derived from the event id.
 * Opening goes the other way, then compares the content with the stream and the key it was found
 * under. Sealing does not run the check behind `isArchivableEvent`, so an event that fails it can
 * be sealed but opens as null.
 */
import type { KeptEvent } from '../../../lib/chat/archive-port.ts';
import { isRecord } from '../../../lib/check.ts';
import { fromUtf8, utf8 } from '../../../lib/crypto/bytes.ts';
import { eventId, type NostrEvent, readEvent, tagValue } from '../../../lib/nostr/event.ts';
import { openWith, sealWith } from '../../../lib/storage/device-key.ts';
import type { SealedEvent, StoredStream } from './archive-database.ts';
import { eventKey } from './archive-keys.ts';

const VERSION = 1;
const MOST_CONTENT_LENGTH = 131_072;
const MOST_TAG_LENGTH = 128;

/** The `d` of an event's stream. Null for an event that belongs to none. */
export function streamTag(event: Pick<NostrEvent, 'tags'>): string | null {
  const d = tagValue(event, 'd');
  return d && d.length <= MOST_TAG_LENGTH ? d.toLowerCase() : null;
}

/** Whether the archive can keep it. The signature is not checked. */
export const isArchivableEvent = (value: unknown): boolean => readArchivable(value) !== null;

export async function sealEvent(
  { keys, streamKey }: Pick<StoredStream, 'keys' | 'streamKey'>,
  { event, quiet, atHome }: KeptEvent,
  nonce?: Uint8Array,
): Promise<SealedEvent> {
  const { id, pubkey, created_at, kind, tags, content, sig } = event;
  // Names the fields one by one, so that extra properties are not stored and the order in the JSON
  // does not depend on how the event was built.
  const copy = { id, pubkey, created_at, kind, tags, content, sig };
  // `JSON.stringify` leaves out flags that are undefined, so a plain event stores neither.
  const plain = utf8(JSON.stringify({ event: copy, quiet, atHome }));
  const [key, sealed] = await Promise.all([
    eventKey(keys, id),
    sealWith(keys.seal, plain, purposeOf(streamKey), nonce),
  ]);
  return {
    key,
    stream: streamKey,
    version: VERSION,
    nonce: new Uint8Array(sealed.nonce).buffer,
    ciphertext: new Uint8Array(sealed.ciphertext).buffer,
  };
}

/** Null for a record that is damaged, or stands in the place of another. */
export async function openEvent(
  { keys, stream, streamKey }: Omit<StoredStream, 'database'>,
  record: SealedEvent,
): Promise<KeptEvent | null> {
  if (record.version !== VERSION || record.stream !== streamKey) return null;
  const kept = await openJson(keys.seal, record, streamKey);
  const event = isRecord(kept) ? readArchivable(kept.event) : null;
  if (!isRecord(kept) || !event || event.kind !== stream.kind || streamTag(event) !== stream.d) return null;
  // The record key is no part of the purpose, so a record moved to another key of the same stream
  // still decrypts. Only this comparison finds it.
  if ((await eventKey(keys, event.id)) !== record.key) return null;
  // `atHome` counts only together with `quiet`; alone it is dropped.
  if (kept.quiet !== true) return { event };
  return kept.atHome === true ? { event, quiet: true, atHome: true } : { event, quiet: true };
}

async function openJson(seal: CryptoKey, { nonce, ciphertext }: SealedEvent, streamKey: string): Promise<unknown> {
  try {
    const sealed = { nonce: new Uint8Array(nonce), ciphertext: new Uint8Array(ciphertext) };
    return JSON.parse(fromUtf8(await openWith(seal, sealed, purposeOf(streamKey))));
  } catch {
    return null;
  }
}

function readArchivable(value: unknown): NostrEvent | null {
  const event = readEvent(value);
  if (!event || event.content.length > MOST_CONTENT_LENGTH || streamTag(event) === null) return null;
  // The id must be the hash of the content, so an event changed in any hashed field is refused.
  return eventId(event) === event.id ? event : null;
}

const purposeOf = (streamKey: string) => utf8(`quendle.room-archive.event.v1:${streamKey}`);
