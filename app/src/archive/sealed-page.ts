import { ArchiveStorageError } from '../../../lib/chat/archive-port.ts';
import { fromUtf8, utf8 } from '../../../lib/crypto/bytes.ts';
import { openWith, sealWith } from '../../../lib/storage/device-key.ts';
import type { SealedPage, StoredStream } from './archive-database.ts';
import type { Entries, PageNotes } from './page-entries.ts';

/** Where the index of a stream begins. It is kept under the stream's own key. */
export type ArchiveHead = {
  readonly pages: PageNotes;
  /** Whether every record of the stream stands in its pages. */
  readonly indexed: boolean;
  /** The key of the last record that was taken in, as long as there are more. */
  readonly after?: string;
  /** One of the records that were taken in could not be opened. */
  readonly unreadable?: true;
};

type Place = Pick<StoredStream, 'keys' | 'streamKey'>;

export async function sealPage(
  { keys, streamKey }: Place,
  key: string,
  content: ArchiveHead | Entries,
  nonce?: Uint8Array,
): Promise<SealedPage> {
  const sealed = await sealWith(keys.seal, utf8(JSON.stringify(content)), purposeOf(streamKey, key), nonce);
  return {
    key,
    stream: streamKey,
    nonce: new Uint8Array(sealed.nonce).buffer,
    bytes: new Uint8Array(sealed.ciphertext).buffer,
    revision: crypto.randomUUID(),
  };
}

export const openHead = (place: Place, page: SealedPage): Promise<ArchiveHead> => open(place, page);

export const openEntries = (place: Place, page: SealedPage): Promise<Entries> => open(place, page);

async function open<Content>({ keys, streamKey }: Place, { key, nonce, bytes }: SealedPage): Promise<Content> {
  try {
    const sealed = { nonce: new Uint8Array(nonce), ciphertext: new Uint8Array(bytes) };
    return JSON.parse(fromUtf8(await openWith(keys.seal, sealed, purposeOf(streamKey, key))));
  } catch (cause) {
    throw new ArchiveStorageError('The saved history index is unreadable.', { cause });
  }
}

const purposeOf = (streamKey: string, key: string) => utf8(`quendle.room-archive.page.v1:${streamKey}:${key}`);
