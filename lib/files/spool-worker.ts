import { toHex } from '../crypto/bytes.ts';
import { startSha256 } from '../crypto/sha256-stream.ts';

/** What the thread is told, in this order: the file, its bytes piece by piece, the end. Each gets one answer. */
export type SpoolOrder = { readonly file: FileSystemFileHandle } | { readonly bytes: Uint8Array } | 'close';
export type SpoolAnswer = { readonly error: string } | { readonly sha256: string | null };

/** The part of the engine's `FileSystemSyncAccessHandle` that is used here. */
type DiskFile = { write(bytes: Uint8Array): number; close(): void };
type DiskFileHandle = { createSyncAccessHandle(): Promise<DiskFile> };

/**
 * Writes one envelope to disk and hashes it. On a thread of its own, because hashing takes as long as sealing, and because
 * only there the engine writes straight to the file, in a hundredth of the time.
 */
const hash = startSha256();
let disk: DiskFile | null = null;

async function follow(order: SpoolOrder): Promise<string | null> {
  if (order === 'close') {
    disk?.close();
    return toHex(hash.digest());
  }
  if ('file' in order) {
    disk = await (order.file as unknown as DiskFileHandle).createSyncAccessHandle();
  } else {
    if (disk?.write(order.bytes) !== order.bytes.length) throw new Error('The disk is full.');
    hash.update(order.bytes);
  }
  return null;
}

addEventListener('message', ({ data }: MessageEvent<SpoolOrder>) => {
  follow(data).then(
    (sha256) => postMessage({ sha256 } satisfies SpoolAnswer),
    (error: unknown) => postMessage({ error: String(error) } satisfies SpoolAnswer),
  );
});
