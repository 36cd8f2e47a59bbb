import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { GroupStorageError, type HoldReason } from '../../files/group-storage/group-storage-error.ts';
import type { WaitingFiles } from '../../files/group-storage/waiting-files.ts';
import { type HeldFiles, NotYetError, StorageStuckError } from '../outbox/pending-message.ts';

/** The storage may take files again by itself. For the rest, somebody has to do something first. */
const PASSING: readonly HoldReason[] = ['unreachable', 'refused', 'no-grant'];

/** What the outbox does with files that have to be in the group's storage before their message goes out. */
export function heldFilesOf({ attachments = [] }: Pick<ChatMessage, 'attachments'>, waiting: WaitingFiles): HeldFiles {
  const hashes = attachments.map(({ sha256 }) => sha256);
  return {
    async bring(signal) {
      try {
        await waiting.bring(hashes, signal);
      } catch (error) {
        if (!(error instanceof GroupStorageError)) throw error;
        throw PASSING.includes(error.reason) ? new NotYetError(error.message) : new StorageStuckError(error.message);
      }
    },
    drop: () => waiting.drop(hashes),
  };
}
