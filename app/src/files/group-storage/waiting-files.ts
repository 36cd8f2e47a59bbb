import type { PersonStore } from '../../records/stores.ts';
import { readUploadRecords, recordUpload } from '../upload-records.ts';
import { GroupStorageError, type HoldReason } from './group-storage-error.ts';
import type { RoomStorage } from './room-storage.ts';
import type { UploadHolds } from './upload-holds.ts';

/** The files of a room that wait on this device for the group's computers, by the hash of their envelope. */
export type WaitingFiles = {
  /** Null for one that does not wait here. */
  reason(sha256: string): HoldReason | null;
  /** Whether a file that had to wait is neither here any more nor on one of the group's computers. */
  isLost(sha256: string): boolean;
  /** Brings those that wait here to the group's computers. Rejects with `GroupStorageError`. */
  bring(hashes: readonly string[], signal: AbortSignal): Promise<void>;
  /** Their message will never be sent. */
  drop(hashes: readonly string[]): void;
  /** There may be a way for them now. */
  onChange(listener: () => void): () => void;
};

export type WaitingFilesNeeds = {
  readonly roomId: string;
  /** The public key by which this device is in the room. */
  readonly device: string;
  readonly records: PersonStore;
  readonly holds: UploadHolds;
  readonly storage: RoomStorage | null;
};

export function createWaitingFiles({ roomId, device, records, holds, storage }: WaitingFilesNeeds): WaitingFiles {
  const isUp = (sha256: string) => readUploadRecords(records, roomId).some((upload) => upload.sha256 === sha256);
  const isLost = (sha256: string) => !holds.get(sha256) && !isUp(sha256);

  async function bringOne(sha256: string, signal: AbortSignal): Promise<void> {
    const hold = holds.get(sha256);
    if (!hold) return;
    if (!storage) throw new GroupStorageError('unreachable');
    const answer = await storage.group.upload(hold.envelope, sha256, { signal });
    if (answer.status === 'held') throw new GroupStorageError(answer.reason);
    recordUpload(records, roomId, { url: answer.url, sha256 }, device);
    await holds.release(sha256);
  }

  return {
    reason: (sha256) => holds.get(sha256)?.reason ?? null,
    isLost,
    async bring(hashes, signal) {
      // the others of the same message may have come from another device of the person, which this one knows nothing of
      const isHere = hashes.some((sha256) => holds.get(sha256));
      if (!isHere && hashes.some(isLost)) throw new GroupStorageError('elsewhere');
      for (const sha256 of hashes) await bringOne(sha256, signal);
    },
    drop(hashes) {
      for (const sha256 of hashes) void holds.release(sha256);
    },
    onChange: (listener) => storage?.onChange(listener) ?? (() => {}),
  };
}
