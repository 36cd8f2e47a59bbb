import { fromBase64url, toBase64url } from '../../crypto/bytes.ts';
import { decryptNip44, decryptWithMessageKeys, encryptNip44, messageKeys } from '../../crypto/nip44.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import type { EpochKey } from '../room-keys.ts';
import { openBody, readKeys } from './epoch-fields.ts';
import { peekRekeyEvent, type RekeyNotice, type RekeySource, readNotice } from './rekey-reader.ts';

/**
 * A rekey is sealed with the key that it ends, and members forget that key's secret a month later. So a tag has the keys of this one text,
 * sealed with the key that the rekey opens. By that, a newcomer can tell that a key is the room's, however long ago the change was, and
 * can open nothing else that was sealed with the key before:
 *
 *     first key → rekey 1 → second key → rekey 2 → third key    for members who were there
 *                                        rekey 2 ← third key    for newcomers
 */
export type NewcomerNotice = RekeyNotice & Required<Pick<RekeyNotice, 'removedBefore'>>;

const TAG = 'newcomers';

type Key = Pick<EpochKey, 'key'>;

/** `content` is the rekey's content, which is sealed with the key of the current epoch. */
export function newcomerTag(content: string, current: Key, next: Key): readonly string[] {
  const opens = toBase64url(messageKeys(content, current.key));
  return [TAG, encryptNip44(JSON.stringify({ v: 1, opens }), next.key)];
}

/** Reads the rekey that opened this epoch. Rekeys of earlier versions have no such notice. */
export function decodeNewcomerNotice(
  event: NostrEvent,
  source: RekeySource,
  { epoch, key }: Pick<EpochKey, 'epoch' | 'key'>,
): NewcomerNotice | null {
  const sealed = tagValue(event, TAG);
  if (sealed === undefined || peekRekeyEvent(event, source) !== epoch) return null;
  const opens = openBody(() => decryptNip44(sealed, key))?.opens;
  if (typeof opens !== 'string') return null;
  const body = openBody(() => decryptWithMessageKeys(event.content, fromBase64url(opens)));
  const notice = body?.epoch === epoch ? readNotice(event, body) : null;
  const removedBefore = readKeys(body?.before);
  return notice && removedBefore && { ...notice, removedBefore };
}
