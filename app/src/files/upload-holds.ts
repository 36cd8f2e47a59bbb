import type { AttachmentRef } from '../../../lib/chat/attachments.ts';
import type { HoldReason } from './group-storage-error.ts';

/** An encrypted file that waits on this device until the group's storage takes it. */
export type UploadHold = {
  readonly roomId: string;
  readonly envelope: Blob;
  /** Why the storage did not take it yet. */
  readonly reason: HoldReason;
  /** Frees the envelope's place on disk. */
  dispose(): Promise<void>;
};

/**
 * The files that wait, by the hash of their envelope. What is held here is disposed of here, and once. Nothing outlives the
 * page.
 */
export type UploadHolds = {
  get(sha256: string): UploadHold | null;
  /** Of a file that is held already, the first envelope stays and this one goes. */
  hold(sha256: string, hold: UploadHold): Promise<void>;
  /** The files went into a message. They are held for as long as that waits. */
  attach(hashes: readonly string[], messageId: string): void;
  release(sha256: string): Promise<void>;
  /** Lets go of what neither a draft nor a waiting message needs. */
  sweep(needed: Needed): Promise<void>;
  /** Lets go of all that the room has. */
  clear(roomId: string): Promise<void>;
};

type Needed = { readonly draftHashes: readonly string[]; readonly messageIds: readonly string[] };

/** With the message that the file went into. */
type Held = { readonly hold: UploadHold; messageId: string | null };

export function createUploadHolds(): UploadHolds {
  const files = new Map<string, Held>();

  async function release(sha256: string): Promise<void> {
    const held = files.get(sha256);
    files.delete(sha256);
    if (held) await dispose(held.hold);
  }

  async function releaseUnless(isNeeded: (held: Held, sha256: string) => boolean): Promise<void> {
    const over = [...files].filter(([sha256, held]) => !isNeeded(held, sha256));
    await Promise.all(over.map(([sha256]) => release(sha256)));
  }

  return {
    get: (sha256) => files.get(sha256)?.hold ?? null,
    async hold(sha256, hold) {
      if (files.has(sha256)) await dispose(hold);
      else files.set(sha256, { hold, messageId: null });
    },
    attach(hashes, messageId) {
      for (const sha256 of hashes) {
        const held = files.get(sha256);
        if (held) held.messageId = messageId;
      }
    },
    release,
    sweep: ({ draftHashes, messageIds }) =>
      releaseUnless(
        ({ messageId }, sha256) =>
          draftHashes.includes(sha256) || (messageId !== null && messageIds.includes(messageId)),
      ),
    clear: (roomId) => releaseUnless(({ hold }) => hold.roomId !== roomId),
  };
}

/** The attachments that were waiting for the group's storage and of which this device has no envelope any more. */
export const lostHeldAttachments = (
  attachments: readonly AttachmentRef[],
  waiting: Pick<WeakSet<AttachmentRef>, 'has'>,
  holds: UploadHolds,
): readonly AttachmentRef[] =>
  attachments.filter((attachment) => waiting.has(attachment) && !holds.get(attachment.sha256));

async function dispose(hold: UploadHold): Promise<void> {
  try {
    await hold.dispose();
  } catch (error) {
    console.warn('An encrypted file could not be removed from this device:', error);
  }
}
