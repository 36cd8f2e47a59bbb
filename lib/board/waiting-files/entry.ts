import { isWholeNumber } from '../../check.ts';
import { isSealedFile, type SealedFile } from '../document/attachment-reference.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { AttachmentReference } from '../view.ts';
import { mayPass, type UploadFailure, type UploadReason } from './reasons.ts';

/** A file that this device still has to bring to servers of its board. The others see it once one of them has it. */
export type WaitingFile = {
  /** That of the file on its card. */
  readonly id: string;
  readonly cardId: string;
  /** Milliseconds, as all times here. */
  readonly createdAt: number;
  readonly file: SealedFile;
  readonly envelope: Blob;
  /** The servers that have it. */
  readonly saved: readonly string[];
  /** The latest word of those that don't. */
  readonly failures: readonly UploadFailure[];
  /** Since then it is on its card, and waits for further copies. */
  readonly attachedAt?: number;
};

/** What changes while a file waits. */
export type UploadProgress = Pick<WaitingFile, 'saved' | 'failures' | 'attachedAt'>;

/** Whose files they are. */
export type FileOwner = { readonly person: string; readonly boardId: string };

/** So long a server may keep away until its copy is given up. */
const KEPT_FOR_COPIES_MS = 7 * 24 * 60 * 60 * 1000;

/** How the rows of somebody's files on a board begin. */
export const uploadsOf = ({ person, boardId }: FileOwner): string => `attachment:upload:${person}:${boardId}:`;

export const writeWaitingFile = (
  owner: FileOwner,
  { id, cardId, createdAt, file, envelope }: Omit<WaitingFile, keyof UploadProgress>,
): DeviceRow => ({ id: uploadsOf(owner) + id, attachmentId: id, cardId, createdAt, file, envelope });

/** Null for a row that is damaged. Older rows hold the progress themselves. */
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

/** As others see it on the card. */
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

/** Nothing is left to be done for a file that is on its card. */
export const isDone = ({ saved }: WaitingFile, current: readonly string[]): boolean =>
  current.every((server) => saved.includes(server));

export const isGivenUp = ({ attachedAt }: WaitingFile, now: number): boolean =>
  attachedAt !== undefined && now >= attachedAt + KEPT_FOR_COPIES_MS;

export const lastWordOf = ({ failures }: WaitingFile, server: string): UploadReason | undefined =>
  failures.find((each) => each.server === server)?.reason;

/** Only those that may still take it. */
export const openServers = (waiting: WaitingFile, current: readonly string[]): readonly string[] =>
  current.filter((server) => {
    const reason = lastWordOf(waiting, server);
    return !waiting.saved.includes(server) && (!reason || mayPass(reason));
  });

const failuresOfOthers = ({ failures }: WaitingFile, server: string) =>
  failures.filter((each) => each.server !== server);
