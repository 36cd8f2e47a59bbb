import type { DeviceRows } from '../store/rows.ts';
import { deleteWaitingFile, readWaitingFiles } from '../waiting-files/waiting-rows.ts';

/** What may wait on this device for file servers, of all boards together. */
const MOST_FILES = 16;
const MOST_BYTES = 512 * 1024 * 1024;

export class QueueFullError extends Error {
  override readonly name = 'QueueFullError';

  constructor() {
    super('Too many attachments are waiting to upload; finish or remove a pending file first');
  }
}

/**
 * Makes room for a file of that size, or throws. Files that are on their cards give way, the oldest first: others have them, and a server
 * that stays away must not keep the person from attaching more.
 */
export async function makeRoom(rows: DeviceRows, bytes: number): Promise<void> {
  const waiting = Array.from(await readWaitingFiles(rows), ([key, { envelope, attachedAt }]) => ({
    key,
    size: envelope.size,
    attachedAt: attachedAt ?? Number.POSITIVE_INFINITY,
  }));
  let left = waiting.toSorted((a, b) => a.attachedAt - b.attachedAt);
  const isFull = () => left.length >= MOST_FILES || left.reduce((sum, { size }) => sum + size, bytes) > MOST_BYTES;
  while (isFull()) {
    const [oldest, ...others] = left;
    if (!oldest || oldest.attachedAt === Number.POSITIVE_INFINITY) throw new QueueFullError();
    await deleteWaitingFile(rows, oldest.key);
    left = others;
  }
}
