import { isHexKeyInAnyCase, isRecord } from '../../check.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { RekeySignerError } from '../errors.ts';
import { KINDS } from '../kinds.ts';
import type { EpochKey } from '../room-keys.ts';
import { openBody, readKeys, readSecret } from './epoch-fields.ts';
import { openRekeyBody, type RekeyNotice, type RekeySource, readEpochTag } from './rekey-reader.ts';

/** Boards write rekeys in one plain form and accept no other. The rekeys of rooms have more fields and are refused here. */

export type StrictRekey = {
  readonly notice: Pick<RekeyNotice, 'epoch' | 'at' | 'removed' | 'closed' | 'by'>;
  /** The sealed secrets by the public key, in lower case, for which each was sealed. */
  readonly sealedKeys: ReadonlyMap<string, string>;
};

/** A person's signer. Boards seal the secret for people as well as for devices. */
export type CopyOpener = {
  readonly pubkey: string;
  readonly nip44: { decrypt(senderPubkey: string, payload: string): Promise<string> };
};

const LONGEST_CONTENT = 90_000;
const LONGEST_COPY_TEXT = 256;
const FIELDS = new Set(['v', 'epoch', 'removed', 'by', 'closed', 'keys']);

/** Whether an event looks like a board's rekey. This is fast, because it checks neither signature nor content. */
export function isRekeyCandidate(event: NostrEvent, { roomId, authority }: RekeySource): boolean {
  if (event.kind !== KINDS.ROOM_REKEY || event.pubkey !== authority || !hasPlainForm(event)) return false;
  return tagValue(event, 'd') === roomId && readEpochTag(tagValue(event, 'epoch')) !== null;
}

export function decodeRekeyEnvelope(
  event: NostrEvent,
  source: RekeySource,
  current: Pick<EpochKey, 'epoch' | 'key'>,
): StrictRekey | null {
  const body = hasPlainForm(event) ? openRekeyBody(event, source, current) : null;
  if (!body || !Object.keys(body).every((field) => FIELDS.has(field))) return null;
  const { by, closed } = body;
  const removed = readKeys(body.removed);
  const sealedKeys = readCopies(body.keys);
  if (!removed || !sealedKeys) return null;
  if ((by !== undefined && !isHexKeyInAnyCase(by)) || (closed !== undefined && closed !== true)) return null;
  if (closed && sealedKeys.size > 0) return null;
  const notice = { epoch: current.epoch + 1, at: event.created_at, removed, closed: closed === true };
  return { notice: by === undefined ? notice : { ...notice, by: by.toLowerCase() }, sealedKeys };
}

/**
 * Reads a board's rekey, with the secret if there is a copy for the signer. Rejects with `RekeySignerError` when the signer
 * fails.
 */
export async function decodeRekeyEventWithSigner(
  event: NostrEvent,
  source: RekeySource,
  current: Pick<EpochKey, 'epoch' | 'key'>,
  signer: CopyOpener,
): Promise<(StrictRekey['notice'] & { readonly secret?: Uint8Array }) | null> {
  const rekey = decodeRekeyEnvelope(event, source, current);
  if (!rekey) return null;
  if (!isHexKeyInAnyCase(signer.pubkey)) throw new TypeError('Signer pubkey must be 32-byte hex');
  const copy = rekey.sealedKeys.get(signer.pubkey.toLowerCase());
  if (copy === undefined) return rekey.notice;

  let text: unknown;
  try {
    text = await signer.nip44.decrypt(event.pubkey, copy);
  } catch (error) {
    throw new RekeySignerError(error);
  }
  if (typeof text !== 'string' || text.length > LONGEST_COPY_TEXT) return null;
  const body = openBody(() => text);
  const secret = body && Object.keys(body).length === 2 ? readSecret(body.secret) : null;
  return secret && { ...rekey.notice, secret };
}

/** Whether the event has exactly two tags of two values: the room and the epoch. */
function hasPlainForm({ content, created_at, tags }: NostrEvent): boolean {
  const names = tags.map(([name]) => name).join();
  return (
    content.length <= LONGEST_CONTENT && created_at >= 0 && names === 'd,epoch' && tags.every((tag) => tag.length === 2)
  );
}

function readCopies(value: unknown): ReadonlyMap<string, string> | null {
  if (!isRecord(value)) return null;
  const copies = new Map<string, string>();
  for (const [key, copy] of Object.entries(value)) {
    // the same key in capitals and in small letters would leave open which copy is meant
    if (!isHexKeyInAnyCase(key) || typeof copy !== 'string' || !copy || copies.has(key.toLowerCase())) return null;
    copies.set(key.toLowerCase(), copy);
  }
  return copies;
}
