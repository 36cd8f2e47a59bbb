import type { UnsignedEvent } from '../nostr/event.ts';
import { blobHash } from './blossom-address.ts';
import { ENVELOPE_MEDIA_TYPE } from './envelope-format.ts';

export const FILE_METADATA_KIND = 1063;

/** Announces an uploaded envelope on the relays of its room. It tells nothing about the file inside. */
export function fileMetadataEvent(
  { url, sha256, size }: { readonly url: string; readonly sha256: string; readonly size: number },
  now: number,
): UnsignedEvent {
  const hash = blobHash(sha256);
  if (!/^https:/i.test(url)) throw new Error('The blob URL must be https.');
  if (!Number.isSafeInteger(size) || size <= 0) throw new Error('The blob size must be a positive integer.');
  return {
    kind: FILE_METADATA_KIND,
    created_at: now,
    tags: [
      ['url', url],
      ['m', ENVELOPE_MEDIA_TYPE],
      ['x', hash],
      // the original's hash would let anybody recognise a known file
      ['ox', hash],
      ['size', String(size)],
      ['encryption', 'tavrick-aes-256-gcm-chunked-v2'],
      ['alt', 'Encrypted Pellowick file'],
    ],
    content: 'pellowick.pwenc',
  };
}
