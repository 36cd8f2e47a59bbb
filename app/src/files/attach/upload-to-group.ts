import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { GroupStorageError, type HoldReason } from '../group-storage/group-storage-error.ts';
import type { RoomStorage } from '../group-storage/room-storage.ts';
import { isUsableStorageNode } from '../group-storage/storage-node-list.ts';
import type { UploadHolds } from '../group-storage/upload-holds.ts';
import { progressOf, type SealNeeds, sealFile, type UploadNeeds, type UploadOrder } from './upload-file.ts';

export type GroupUploadNeeds = SealNeeds &
  Pick<UploadNeeds, 'keep' | 'remember'> & {
    readonly roomId: string;
    readonly storage: RoomStorage;
    readonly holds: UploadHolds;
  };

/** `waits`: why no computer of the group has the file yet. */
export type UploadedFile = { readonly attachment: AttachmentRef; readonly waits?: HoldReason };

const NO_STORAGE = 'This group has no storage right now.';
const OUT_OF_REACH = 'The group’s storage is not somewhere this app can reach.';

/** Time does not help here, but the person can. */
const NEEDS_HELP: readonly HoldReason[] = ['clock', 'locked-out', 'node-open'];

/** Brings one file to the group's computers, cleaned and sealed. While they sleep, it waits on this device. */
export function createGroupUpload({ roomId, storage, holds, ...needs }: GroupUploadNeeds) {
  return async (file: File, order: UploadOrder): Promise<UploadedFile> => {
    const nodes = storage.nodes ?? [];
    const base = nodes.find(isUsableStorageNode);
    if (!base) throw new Error(nodes.length > 0 ? OUT_OF_REACH : NO_STORAGE);
    const { signal } = order;
    const { dispose, envelope, sha256, key, name, type } = await sealFile(needs, file, order);
    const attachmentAt = (url: string) => ({ url, sha256, key, name, type, size: envelope.size });
    let isHeld = false;
    try {
      const step = 'Uploading to the group’s storage';
      order.onProgress({ step, done: null });
      const fetch = needs.fetchWithProgress(progressOf(order, step, envelope.size));
      const answer = await storage.group.upload(envelope, sha256, { signal, fetch });
      if (answer.status === 'stored') needs.remember({ url: answer.url, sha256 });
      else if (NEEDS_HELP.includes(answer.reason)) throw new GroupStorageError(answer.reason);
      await needs.keep(sha256, envelope);
      if (answer.status === 'stored') return { attachment: attachmentAt(answer.url) };
      const { reason } = answer;
      signal.throwIfAborted();
      isHeld = true;
      await holds.hold(sha256, { roomId, envelope, reason, dispose });
      return { attachment: attachmentAt(`${base}/${sha256}`), waits: reason };
    } finally {
      if (!isHeld) await dispose();
    }
  };
}
