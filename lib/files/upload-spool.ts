import { randomBytes, toHex } from '../crypto/bytes.ts';
import { startSha256 } from '../crypto/sha256-stream.ts';
import { askInTurn } from './ask-in-turn.ts';
import { ENVELOPE_MEDIA_TYPE } from './envelope-format.ts';
import type { SpoolAnswer, SpoolOrder } from './spool-worker.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** Where an envelope grows until it is uploaded, and is hashed on the way. */
export type UploadSpool = {
  /** Takes the memory of the bytes away. Resolves when it is ready for more. */
  write(bytes: Bytes): Promise<void>;
  finish(): Promise<SpooledBlob>;
  /** Gives up and leaves nothing behind. */
  discard(): Promise<void>;
};

export type SpooledBlob = {
  readonly blob: Blob;
  readonly sha256: string;
  /** Removes the file. It comes after the upload: a file that is gone cannot be read any further. */
  dispose(): Promise<void>;
};

/** The root of the page's own files. */
type OpenDirectory = () => Promise<FileSystemDirectoryHandle>;

export type SpoolNeeds = {
  readonly openDirectory: OpenDirectory;
  /** Runs `spool-worker.ts`. */
  readonly openWorker: () => Worker;
};

const SPOOL_NAME = /^\.quendle-upload-[0-9a-f]{32}\.pwenc$/;
const SPOOL_NAME_BYTES = 16;
/** An envelope may wait for a server this long. */
const LONGEST_WAIT_MS = 7 * 24 * 60 * 60 * 1000;

/** For a page: a file of its own on disk. */
export const spoolOnDisk = (): Promise<UploadSpool | null> =>
  createUploadSpool({
    // async: where an engine has no such storage, this fails as a promise, and the upload goes on in memory
    openDirectory: async () => navigator.storage.getDirectory(),
    openWorker: () => new Worker(new URL('./spool-worker.ts', import.meta.url), { type: 'module' }),
  });

/** Null where the page has no files of its own. */
export async function createUploadSpool({ openDirectory, openWorker }: SpoolNeeds): Promise<UploadSpool | null> {
  const name = `.quendle-upload-${toHex(randomBytes(SPOOL_NAME_BYTES))}.pwenc`;
  const directory = await openDirectory().catch(() => null);
  const file = await directory?.getFileHandle(name, { create: true }).catch(() => null);
  if (!directory || !file) return null;

  const worker = openWorker();
  const ask = askInTurn<SpoolOrder, SpoolAnswer>(worker);
  let closing: Promise<SpoolAnswer> | null = null;
  const close = () => {
    closing ??= ask('close');
    return closing;
  };
  const remove = async () => {
    // Chromium takes the size of a removed file off what the page uses, where it has not counted what the thread wrote. Below
    // nothing, it counts 4 GB at its next start, and on a small disk the page can then keep nothing more.
    await ask('empty').catch(() => {});
    worker.terminate();
    // the sweep finds what cannot be removed now
    await directory.removeEntry(name).catch(() => {});
  };
  let removing: Promise<void> | null = null;
  const dispose = () => {
    removing ??= remove();
    return removing;
  };
  const discard = async () => {
    // the thread lets go of the file first; one that never ran holds none
    await close().catch(() => {});
    await dispose();
  };
  try {
    await ask({ file });
  } catch {
    await discard();
    return null;
  }

  let last: Promise<unknown> = Promise.resolve();
  return {
    async write(bytes) {
      const before = last;
      last = ask({ bytes }, [bytes.buffer]);
      // a failure is met with the next piece, or at the end
      last.catch(() => {});
      await before;
    },
    async finish() {
      await last;
      const { sha256 } = await close();
      return { blob: await file.getFile(), sha256: sha256 ?? '', dispose };
    },
    discard,
  };
}

/** For engines without files of their own. They move large blobs out of memory themselves. */
export function createMemorySpool(): UploadSpool {
  const parts: Blob[] = [];
  const hash = startSha256();
  return {
    async write(bytes) {
      hash.update(bytes);
      parts.push(new Blob([bytes]));
    },
    async finish() {
      const blob = new Blob(parts, { type: ENVELOPE_MEDIA_TYPE });
      return { blob, sha256: toHex(hash.digest()), dispose: async () => {} };
    },
    discard: async () => {},
  };
}

/**
 * For an envelope that the page's memory has room for. The engine hashes it in a fraction of the time that a script takes, but only whole.
 * Null where there is no such room.
 */
export function createWholeSpool(sealedSize: number): UploadSpool | null {
  let whole: Bytes;
  try {
    whole = new Uint8Array(sealedSize);
  } catch {
    return null;
  }
  let at = 0;
  return {
    async write(bytes) {
      whole.set(bytes, at);
      at += bytes.length;
    },
    async finish() {
      const sha256 = toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', whole)));
      return { blob: new Blob([whole], { type: ENVELOPE_MEDIA_TYPE }), sha256, dispose: async () => {} };
    },
    discard: async () => {},
  };
}

/** Removes what pages left behind that ended in the middle of an upload. Gives the number of files. */
export async function sweepUploadSpool(openDirectory: OpenDirectory, nowMs: number): Promise<number> {
  let removed = 0;
  try {
    const directory = await openDirectory();
    for await (const [name, entry] of directory.entries()) {
      if (entry.kind !== 'file' || !SPOOL_NAME.test(name)) continue;
      try {
        const { lastModified } = await (entry as FileSystemFileHandle).getFile();
        if (nowMs - lastModified < LONGEST_WAIT_MS) continue;
        await directory.removeEntry(name);
        removed++;
      } catch {
        // in use by another window, or gone already
      }
    }
  } catch {
    // no files of its own, so nothing left behind
  }
  return removed;
}
