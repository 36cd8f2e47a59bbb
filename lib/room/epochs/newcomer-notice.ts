import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { EpochKey } from '../room-keys.ts';
import { openBody, readKeys, requireKeys } from './epoch-fields.ts';
import { bytesLeft } from './frame-size.ts';
import { peekRekeyEvent, type RekeyNotice, type RekeySource, readNotice } from './rekey-reader.ts';

/**
 * A rekey is sealed with the key that it ends, and members forget that key's secret a month later. So a tag repeats what the rekey
 * says, sealed with the key that it opens. By that, a newcomer can tell that a key is the room's, however long ago the change was,
 * and gets no other key for it:
 *
 *     first key → rekey 1 → second key → rekey 2 → third key    for members who were there
 *                                        rekey 2 ← third key    for newcomers
 */
export type NewcomerNotice = RekeyNotice & Required<Pick<RekeyNotice, 'removedBefore'>>;

const TAG = 'newcomers';
/** Some relays refuse tags with longer values. */
const VALUES = /.{1,1024}/g;
/** A member who hands on the rekey needs this much for the rest of the message. */
const REST_OF_GRANT = 1024;

/**
 * `body` is what the rekey says, without its copies. `content` is the rekey's content. Returns no tag when the rekey would become too
 * long to be handed on.
 */
export function newcomerTags(
  body: object,
  content: string,
  next: Pick<EpochKey, 'key'>,
  removedBefore: readonly string[],
): readonly string[][] {
  const before = requireKeys(removedBefore, 'removed participant');
  const sealed = encryptNip44(JSON.stringify({ ...body, keys: undefined, before }), next.key);
  const tag = [TAG, ...(sealed.match(VALUES) ?? [])];
  return bytesLeft([content, tag]) < REST_OF_GRANT ? [] : [tag];
}

/** Reads the rekey that opened this epoch. Rekeys of earlier versions have no such notice. */
export function decodeNewcomerNotice(
  event: NostrEvent,
  source: RekeySource,
  { epoch, key }: Pick<EpochKey, 'epoch' | 'key'>,
): NewcomerNotice | null {
  const [, ...values] = event.tags.find(([name]) => name === TAG) ?? [];
  if (values.length === 0 || peekRekeyEvent(event, source) !== epoch) return null;
  const body = openBody(() => decryptNip44(values.join(''), key));
  const notice = body?.epoch === epoch ? readNotice(event, body) : null;
  const removedBefore = readKeys(body?.before);
  return notice && removedBefore && { ...notice, removedBefore };
}
