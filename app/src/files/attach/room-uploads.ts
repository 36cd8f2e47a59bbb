import { isRecord } from '../../../../lib/check.ts';
import { isHexKey } from '../../../../lib/nostr/event.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { readRecord, writeRecord } from '../../room-records/records.ts';

/** What this device has put on file servers for a room. Whoever tidies the room up deletes it there. */
export type RoomUpload = { readonly url: string; readonly sha256: string };

/** The newest stay. */
const MOST_UPLOADS = 1000;

const keyOf = (roomId: string) => `quendle.uploads.v1.${roomId}`;

/** Oldest first. */
export const roomUploads = (store: KeyValueStore, roomId: string): readonly RoomUpload[] =>
  readRecord(store, keyOf(roomId), readUploads) ?? [];

export function rememberRoomUpload(store: KeyValueStore, roomId: string, { url, sha256 }: RoomUpload): void {
  const others = roomUploads(store, roomId).filter((other) => other.url !== url || other.sha256 !== sha256);
  // with the key that may delete it: this device's own for the room
  const all = [...others, { url, sha256 }].map((upload) => ({ ...upload, key: 'device' }));
  writeRecord(store, keyOf(roomId), all.slice(-MOST_UPLOADS));
}

const readUploads = (value: unknown): readonly RoomUpload[] | null =>
  Array.isArray(value)
    ? value.flatMap((upload) =>
        isRecord(upload) && typeof upload.url === 'string' && isHexKey(upload.sha256)
          ? { url: upload.url, sha256: upload.sha256 }
          : [],
      )
    : null;
