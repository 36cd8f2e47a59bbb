import { safeFileName } from '../../files/file-names.ts';
import type { CardSnapshot } from '../view.ts';
import type { UploadFailure } from '../waiting-files/upload-failure.ts';
import { lastWordOf, type WaitingFile } from '../waiting-files/waiting-file.ts';
import type { Sending } from './uploader.ts';

type FileHead = Pick<CardSnapshot['attachments'][number], 'id' | 'name' | 'type' | 'size'>;

/** A file of a card, as its people see it here. */
export type AttachmentRow = FileHead & {
  /** Others see it, too. */
  readonly isOnCard: boolean;
  readonly state: FileState;
};

/** The state of a file: on its way to its card, or on its way back to a person who wants to see it. */
export type FileState =
  | { readonly kind: 'saved' | 'unreadable' | 'offline-download' | 'no-servers' }
  /** `shown` once it takes so long that people wonder. */
  | { readonly kind: 'encrypting'; readonly shown: boolean }
  | { readonly kind: 'queued'; readonly reason: 'no-server' | 'offline' | 'held' | 'waiting' }
  | { readonly kind: 'uploading'; readonly sent: number; readonly total: number; readonly servers: number }
  | { readonly kind: 'partial'; readonly saved: number; readonly of: number; readonly failure?: UploadFailure }
  | { readonly kind: 'failed'; readonly failures: readonly UploadFailure[] }
  | { readonly kind: 'downloading'; readonly received: number; readonly total: number }
  | { readonly kind: 'gone' | 'unanswered'; readonly servers: number };

/** What a file's way depends on. */
type FilesStanding = {
  readonly isOnline: boolean;
  readonly isHeld: boolean;
  /** The board is shared, and has no place for files yet. */
  readonly lacksServer: boolean;
  /** The servers of the board. */
  readonly current: readonly string[];
  readonly sending: Sending | null;
};

/** A file that is being sealed. Only this device has it. */
export type SealingFile = FileHead & { readonly cardId: string; readonly shown: boolean };

type KnownFiles = {
  readonly waiting: readonly WaitingFile[];
  readonly sealing: readonly SealingFile[];
  /** The state of files that the person wants to see. */
  readonly reading: (id: string) => FileState | undefined;
};

/** First what is on the card, as it came there, and then what is on its way. */
export function fileRows(card: CardSnapshot, known: KnownFiles, standing: FilesStanding): readonly AttachmentRow[] {
  const { waiting, sealing, reading } = known;
  const stateOf = (id: string): FileState => {
    const file = waiting.find((each) => each.id === id);
    return reading(id) ?? (file ? waitingState(file, standing) : { kind: 'saved' });
  };
  const rowOf = ({ id, name, type, size }: FileHead, isOnCard: boolean, state: FileState): AttachmentRow => ({
    id,
    // others may have chosen one that reads as another
    name: safeFileName(name),
    type,
    size,
    isOnCard,
    state,
  });
  const isAttached = (id: string) => card.attachments.some((each) => each.id === id);
  const isWaiting = (id: string) => waiting.some((each) => each.id === id);
  // a file that was on the card and is no longer there was taken off
  const queued = waiting.filter(({ id, cardId, attachedAt }) => cardId === card.id && !attachedAt && !isAttached(id));
  return [
    ...card.attachments
      .toSorted((a, b) => a.addedAt - b.addedAt || (a.id < b.id ? -1 : 1))
      .map((file) => rowOf(file, true, stateOf(file.id))),
    ...queued.map(({ id, file }) => rowOf({ ...file, id }, false, stateOf(id))),
    ...sealing
      .filter(({ id, cardId }) => cardId === card.id && !isWaiting(id))
      .map((file) => rowOf(file, false, { kind: 'encrypting', shown: file.shown })),
  ];
}

/** The state of a file for which this device still has something to do. */
function waitingState(
  file: WaitingFile,
  { isOnline, isHeld, lacksServer, current, sending }: FilesStanding,
): FileState {
  if (sending?.id === file.id) {
    const { sent, total } = sending;
    return { kind: 'uploading', sent, total, servers: 1 };
  }
  const failures = file.failures.filter(({ server }) => current.includes(server));
  if (file.attachedAt !== undefined) {
    const saved = Math.max(1, file.saved.filter((server) => current.includes(server)).length);
    const [failure] = failures;
    return { kind: 'partial', saved, of: Math.max(saved + 1, current.length), ...(failure && { failure }) };
  }
  if (lacksServer) return { kind: 'queued', reason: 'no-server' };
  if (!isOnline) return { kind: 'queued', reason: 'offline' };
  const hasFailed = failures.length > 0 && current.every((server) => lastWordOf(file, server));
  return hasFailed ? { kind: 'failed', failures } : { kind: 'queued', reason: isHeld ? 'held' : 'waiting' };
}
