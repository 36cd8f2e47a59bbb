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
 * A person's files that wait, by the hash of their envelope. They outlive the room that is open, as its unsent messages do, and
 * end with the window. What is held here is disposed of here, and once.
 */
export type UploadHolds = {
  get(sha256: string): UploadHold | null;
  /** Holds a file. When it is held already, the first envelope stays and this one goes. */
  hold(sha256: string, hold: UploadHold): Promise<void>;
  release(sha256: string): Promise<void>;
  /** Lets go of the files of all other rooms. */
  keepThoseOf(isWanted: (roomId: string) => boolean): Promise<void>;
};

export function createUploadHolds(): UploadHolds {
  const files = new Map<string, UploadHold>();

  async function release(sha256: string): Promise<void> {
    const hold = files.get(sha256);
    files.delete(sha256);
    if (hold) await dispose(hold);
  }

  return {
    get: (sha256) => files.get(sha256) ?? null,
    async hold(sha256, hold) {
      if (files.has(sha256)) await dispose(hold);
      else files.set(sha256, hold);
    },
    release,
    async keepThoseOf(isWanted) {
      const others = [...files].filter(([, { roomId }]) => !isWanted(roomId));
      await Promise.all(others.map(([sha256]) => release(sha256)));
    },
  };
}

async function dispose(hold: UploadHold): Promise<void> {
  try {
    await hold.dispose();
  } catch (error) {
    console.warn('An encrypted file could not be removed from this device:', error);
  }
}
