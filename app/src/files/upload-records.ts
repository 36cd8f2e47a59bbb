import { isHexKey, isRecord } from '../../../lib/check.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { canonicalBlobUrl } from '../../../lib/files/blossom-address.ts';
import { otherDeviceAccounts } from '../records/device-records.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/** A file that this device has put on a server for a room. A tidy-up of the room deletes it there. */
export type UploadRecord = {
  readonly url: string;
  readonly sha256: string;
  /**
   * The public key of the device that has uploaded it, and alone may delete it. Anything else means the device's present key for the room,
   * which is noted as `device`.
   */
  readonly key?: string | undefined;
};

/** The newest stay. */
const MOST_UPLOADS = 1000;
const DEVICE_KEY = 'device';

const keyOf = (roomId: string) => `quendle.uploads.v1.${roomId}`;

/** Oldest first. */
export const readUploadRecords = (store: PersonStore, roomId: string): readonly UploadRecord[] =>
  readRecord(store, keyOf(roomId), readUploads) ?? [];

/**
 * Never throws: the file is on its server, whether or not that can be noted. `device` is the public key that has uploaded it, by default the
 * device's present one.
 */
export function recordUpload(
  store: PersonStore,
  roomId: string,
  { url, sha256 }: Pick<UploadRecord, 'url' | 'sha256'>,
  device?: string,
): void {
  try {
    // another window may have gone in with another account since, and so with another key
    const key = otherDeviceAccounts(store, roomId).length > 0 ? device : DEVICE_KEY;
    const others = readUploadRecords(store, roomId).filter((other) => other.url !== url || other.sha256 !== sha256);
    writeRecord(store, keyOf(roomId), [...others, { url, sha256, key }].slice(-MOST_UPLOADS));
  } catch (error) {
    console.warn('An upload could not be noted:', error);
  }
}

/** Servers often add a type to the address of an upload, and cards name it without one. Null for an address that is not the file's. */
export const placeOfUpload = ({ url, sha256 }: Pick<UploadRecord, 'url' | 'sha256'>): string | null =>
  URL.canParse(url) ? canonicalBlobUrl(url, sha256, [new URL(url).origin]) : null;

/** What the device has uploaded with its present key for the room, `deviceSk`. */
export function uploadsOfPresentKey(store: PersonStore, roomId: string, deviceSk: Uint8Array): readonly UploadRecord[] {
  const device = publicKeyOf(deviceSk);
  return readUploadRecords(store, roomId).filter(({ key }) => !isHexKey(key) || key === device);
}

/** To be called before the device gets another key for the room than `deviceSk`. Never throws. */
export function keepUploadsApart(store: PersonStore, roomId: string, deviceSk: Uint8Array): void {
  try {
    const device = publicKeyOf(deviceSk);
    const uploads = readUploadRecords(store, roomId);
    const named = uploads.map((upload) => (isHexKey(upload.key) ? upload : { ...upload, key: device }));
    if (named.length > 0) writeRecord(store, keyOf(roomId), named);
  } catch (error) {
    console.warn('Files can no longer be given back to their servers:', error);
    // a tidy-up would ask for them with the next key, and file servers could tell that both are one device
    store.remove(keyOf(roomId));
  }
}

export const readUploads = (value: unknown): readonly UploadRecord[] | null =>
  Array.isArray(value) ? value.flatMap((upload) => readUpload(upload) ?? []) : null;

function readUpload(value: unknown): UploadRecord | null {
  if (!isRecord(value) || typeof value.url !== 'string' || !isHexKey(value.sha256)) return null;
  const { url, sha256, key } = value;
  return { url, sha256, key: typeof key === 'string' ? key : undefined };
}
