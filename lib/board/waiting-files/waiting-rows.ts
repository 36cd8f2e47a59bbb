import type { DeviceRow } from '../store/row-types.ts';
import type { DeviceRows } from '../store/rows.ts';
import { piecesOf } from './pieces.ts';
import { type FileOwner, readWaitingFile, type UploadProgress, uploadsOf, type WaitingFile } from './waiting-file.ts';

/** How the rows of all people and boards begin. */
const ALL_FILES = 'attachment:upload:';
/** Beside each file, how far it has come: a file is written once, for it may have a hundred megabytes. */
const ALL_PROGRESS = 'attachment:progress:';

const progressOf = (key: string): string => ALL_PROGRESS + key.slice(ALL_FILES.length);

/** Reads the waiting files, by the keys of their rows. Damaged ones are left out. */
export async function readWaitingFiles(
  rows: DeviceRows,
  beginning = ALL_FILES,
): Promise<ReadonlyMap<string, WaitingFile>> {
  const progress = new Map((await rows.startingWith(progressOf(beginning))).map((row) => [row.id, row]));
  const all = await rows.startingWith(beginning);
  // mere pieces have none
  const files = all.filter(({ attachmentId }) => attachmentId !== undefined);
  const found = files.map((row) => readWith(row, piecesOf(row, all), progress.get(progressOf(row.id))));
  return new Map(found.filter((each) => each !== null));
}

function readWith(
  row: DeviceRow,
  pieces: readonly DeviceRow[],
  progress?: DeviceRow,
): readonly [key: string, file: WaitingFile] | null {
  const file = readWaitingFile(row, pieces, progress);
  return file && [row.id, file];
}

export async function findWaitingFile(rows: DeviceRows, owner: FileOwner, id: string): Promise<WaitingFile | null> {
  const key = uploadsOf(owner) + id;
  return (await readWaitingFiles(rows, key)).get(key) ?? null;
}

export const noteProgress = (
  rows: DeviceRows,
  owner: FileOwner,
  id: string,
  { saved, failures, attachedAt }: UploadProgress,
): Promise<void> => rows.put({ id: progressOf(uploadsOf(owner) + id), saved, failures, attachedAt });

export async function deleteWaitingFile(rows: DeviceRows, key: string): Promise<void> {
  // the file's pieces go with it
  await rows.deleteStartingWith(key);
  await rows.delete(progressOf(key));
}

export async function deleteWaitingFilesOf(rows: DeviceRows, owner: FileOwner): Promise<void> {
  await rows.deleteStartingWith(uploadsOf(owner));
  await rows.deleteStartingWith(progressOf(uploadsOf(owner)));
}
