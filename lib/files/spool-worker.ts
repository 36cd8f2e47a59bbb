import { toHex } from '../crypto/bytes.ts';
import { startSha256 } from '../crypto/sha256-stream.ts';
import { withSpace } from '../storage/spare-database.ts';
import { answerInTurn } from './ask-in-turn.ts';

/** What the thread is told, in this order: the file, its bytes piece by piece, the end, and before the file is removed, to empty it. */
export type SpoolOrder = { readonly file: FileSystemFileHandle } | { readonly bytes: Uint8Array } | 'close' | 'empty';
export type SpoolAnswer = { readonly sha256: string | null };

/** The part of the engine's `FileSystemSyncAccessHandle` that is used here. */
type DiskFile = { write(bytes: Uint8Array): number; truncate(size: number): void; close(): void };
type DiskFileHandle = { createSyncAccessHandle(): Promise<DiskFile> };

/**
 * Writes one envelope to disk and hashes it. On a thread of its own, because hashing takes as long as sealing, and because
 * only there the engine writes straight to the file, in a hundredth of the time.
 */
const hash = startSha256();
let handle: DiskFileHandle | null = null;
let disk: DiskFile | null = null;

answerInTurn(async (order: SpoolOrder): Promise<SpoolAnswer> => {
  if (order === 'close') {
    disk?.close();
    return { sha256: toHex(hash.digest()) };
  }
  if (order === 'empty') {
    const whole = await handle?.createSyncAccessHandle();
    whole?.truncate(0);
    whole?.close();
  } else if ('file' in order) {
    handle = order.file as unknown as DiskFileHandle;
    disk = await handle.createSyncAccessHandle();
  } else {
    await write(order.bytes);
    hash.update(order.bytes);
  }
  return { sha256: null };
});

/** A disk that is nearly full may take a part of them. */
async function write(bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length; ) {
    const written = await withSpace(async () => disk?.write(bytes.subarray(at)));
    if (!written) throw new Error('The disk is full.');
    at += written;
  }
}
