import { isHexKey, isRecord } from '../../../lib/check.ts';
import { canonicalBlobUrl } from '../../../lib/files/blossom-address.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/** A file that this device has put on a server for a room. A tidy-up of the room deletes it there. */
export type UploadRecord = {
  readonly url: string;
  readonly sha256: string;
  /** Names the key that may delete it. */
  readonly key?: string | undefined;
};

/** The newest stay. */
const MOST_UPLOADS = 1000;
/** This device's own key for the room. */
const DEVICE_KEY = 'device';

const keyOf = (roomId: string) => `quendle.uploads.v1.${roomId}`;

/** Oldest first. */
export const readUploadRecords = (store: PersonStore, roomId: string): readonly UploadRecord[] =>
  readRecord(store, keyOf(roomId), readUploads) ?? [];

/** Never throws: the file is on its server, whether or not that can be noted. */
export function recordUpload(
  store: PersonStore,
  roomId: string,
  { url, sha256 }: Pick<UploadRecord, 'url' | 'sha256'>,
): void {
  try {
    const others = readUploadRecords(store, roomId).filter((other) => other.url !== url || other.sha256 !== sha256);
    writeRecord(store, keyOf(roomId), [...others, { url, sha256, key: DEVICE_KEY }].slice(-MOST_UPLOADS));
  } catch (error) {
    console.warn('An upload could not be noted:', error);
  }
}

/** Servers often add a type to the address of an upload, and cards name it without one. Null for an address that is not the file's. */
export const placeOfUpload = ({ url, sha256 }: Pick<UploadRecord, 'url' | 'sha256'>): string | null =>
  URL.canParse(url) ? canonicalBlobUrl(url, sha256, [new URL(url).origin]) : null;

export const forgetUploads = (store: PersonStore, roomId: string): void => store.remove(keyOf(roomId));

export const readUploads = (value: unknown): readonly UploadRecord[] | null =>
  Array.isArray(value) ? value.flatMap((upload) => readUpload(upload) ?? []) : null;

function readUpload(value: unknown): UploadRecord | null {
  if (!isRecord(value) || typeof value.url !== 'string' || !isHexKey(value.sha256)) return null;
  const { url, sha256, key } = value;
  return { url, sha256, key: typeof key === 'string' ? key : undefined };
}
