import { isWholeNumber } from '../../check.ts';
import { isSealedFile, type SealedFile } from '../document/attachment-reference.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { AttachmentReference } from '../view.ts';
import { mayPass, type UploadFailure, type UploadReason } from './upload-failure.ts';

/** A file that this device still has to upload to the board's servers. The others see it once one server has it. */
export type WaitingFile = {
  /** The id that the file has on its card, too. */
  readonly id: string;
  readonly cardId: string;
  /** When the file was added, in milliseconds, as all times here. */
  readonly createdAt: number;
  readonly file: SealedFile;
  readonly envelope: Blob;
  /** The servers that have the file. */
  readonly saved: readonly string[];
  /** The latest answer of each server that does not have the file. */
  readonly failures: readonly UploadFailure[];
  /** When the file came onto its card. It then waits for further copies. */
  readonly attachedAt?: number;
};

/** The fields that change while a file waits. */
export type UploadProgress = Pick<WaitingFile, 'saved' | 'failures' | 'attachedAt'>;

/** The person and the board to which files belong. */
export type FileOwner = { readonly person: string; readonly boardId: string };

/** How long a server may be away until the copy for it is given up. */
const KEPT_FOR_COPIES_MS = 7 * 24 * 60 * 60 * 1000;

/** How the ids of all rows begin that hold a person's waiting files on a board. */
export const uploadsOf = ({ person, boardId }: FileOwner): string => `attachment:upload:${person}:${boardId}:`;

export const writeWaitingFile = (
  owner: FileOwner,
  { id, cardId, createdAt, file, envelope }: Omit<WaitingFile, keyof UploadProgress>,
): DeviceRow => ({ id: uploadsOf(owner) + id, attachmentId: id, cardId, createdAt, file, envelope });

/** Reads a waiting file. Null for a damaged row. Older rows hold the progress themselves. */
export function readWaitingFile(
  row: DeviceRow,
  pieces: readonly DeviceRow[],
  progress: DeviceRow = row,
): WaitingFile | null {
  const { attachmentId: id, cardId, createdAt, file } = row;
  const { saved = [], failures = [], attachedAt } = progress;
  if (typeof id !== 'string' || typeof cardId !== 'string' || !isWholeNumber(createdAt)) return null;
  if (!isSealedFile(file) || !Array.isArray(saved) || !Array.isArray(failures)) return null;
  const envelope = new Blob([...pieces, row].flatMap((each) => (each.envelope as Blob | undefined) ?? []));
  if (envelope.size !== file.encryptedSize) return null;
  const since = isWholeNumber(attachedAt) && { attachedAt };
  return { id, cardId, createdAt, file, envelope, saved, failures, ...since };
}

/** The file as it stands on the card for all members. */
export const referenceOf = ({ id, file, saved }: WaitingFile, addedAt: number): AttachmentReference => ({
  ...file,
  id,
  servers: saved,
  addedAt,
});

export const withCopy = (waiting: WaitingFile, server: string): WaitingFile => ({
  ...waiting,
  saved: [...waiting.saved, server],
  failures: failuresOfOthers(waiting, server),
});

export const withFailure = (waiting: WaitingFile, failure: UploadFailure): WaitingFile => ({
  ...waiting,
  failures: [...failuresOfOthers(waiting, failure.server), failure],
});

/** Whether nothing is left to be done for a file that is on its card. */
export const isDone = ({ saved }: WaitingFile, current: readonly string[]): boolean =>
  current.every((server) => saved.includes(server));

export const isGivenUp = ({ attachedAt }: WaitingFile, now: number): boolean =>
  attachedAt !== undefined && now >= attachedAt + KEPT_FOR_COPIES_MS;

export const lastWordOf = ({ failures }: WaitingFile, server: string): UploadReason | undefined =>
  failures.find((each) => each.server === server)?.reason;

/** The servers that may still take the file. */
export const openServers = (waiting: WaitingFile, current: readonly string[]): readonly string[] =>
  current.filter((server) => {
    const reason = lastWordOf(waiting, server);
    return !waiting.saved.includes(server) && (!reason || mayPass(reason));
  });

const failuresOfOthers = ({ failures }: WaitingFile, server: string) =>
  failures.filter((each) => each.server !== server);
