import type { KeptFiles } from '../../files/kept-files.ts';
import { createListeners } from '../../flow/listeners.ts';
import { isFull } from '../../storage/full-disk.ts';
import { attachmentState } from '../document/card-details.ts';
import { LONGEST_ACTIVITY_TEXT } from '../document/read-card.ts';
import { type AttachmentReadiness, inspectAttachmentReadiness } from '../places/board-servers.ts';
import type { CardSnapshot } from '../view.ts';
import type { WaitingFile } from '../waiting-files/waiting-file.ts';
import type { Completion } from './complete.ts';
import { type AttachmentRow, fileRows, type SealingFile } from './file-row.ts';
import { giveBackFile } from './give-back.ts';
import { createUploadJournal } from './journal.ts';
import { createAttachmentReader } from './reader.ts';
import { sealAttachment } from './seal.ts';
import { startAttachmentUploader, type UploaderNeeds } from './uploader.ts';

export type AttachmentControllerNeeds = Pick<
  UploaderNeeds,
  'session' | 'person' | 'clock' | 'fetch' | 'fetchWithProgress'
> & {
  /** What the engine says. Only words depend on it. */
  readonly isOnline: () => boolean;
  /** This device's copies of files on the board. */
  readonly kept: KeptFiles;
  /** Sends what waits on the board, without the pause for further edits. */
  sendNow(): void;
};

export type AttachmentController = {
  /** The files on the card, and those that are on their way there. */
  rows(card: CardSnapshot): readonly AttachmentRow[];
  /** A row has come, gone or changed. */
  onChange(listener: () => void): () => void;
  /** A file has come to its card, or can't come there any more. */
  onCompletion(listener: (file: WaitingFile, completion: Completion) => void): () => void;
  /** Whether files can be attached now, and where they go. */
  readiness(): Promise<AttachmentReadiness>;
  /** Gives what could not be attached. A file is kept here once it is through. */
  attach(cardId: string, files: readonly File[]): Promise<readonly AttachProblem[]>;
  /** Attaches a file that is sealed already. */
  share(file: Pick<WaitingFile, 'id' | 'cardId' | 'file' | 'envelope'>): Promise<void>;
  /** Takes a file off its card. "never-attached" for a file that no other member has seen. */
  remove(card: CardSnapshot, id: string): Promise<'taken-off' | 'never-attached'>;
  /** Gives null where the row says why not. */
  read(card: CardSnapshot, id: string, signal?: AbortSignal): Promise<Blob | null>;
  retry(id: string): Promise<void>;
  /** Tries waiting uploads again, as when the network is back. */
  wake(): void;
  /** What ends with the window. Uploads go on at the next start. */
  activity(): { readonly encrypting: number; readonly uploading: boolean; readonly downloading: number };
};

export type AttachProblem =
  | { readonly kind: 'not-shared' | 'no-servers' | 'queue-full' }
  | { readonly kind: 'over-cap' | 'empty' | 'no-room' | 'not-kept'; readonly file: File };

type Job = { readonly row: SealingFile; readonly stop: AbortController; readonly done: Promise<void> };

const MAX_ATTACHMENT_BYTES = 100_000_000;

/** The time before a row shows that its file waits. */
const SHOWN_AFTER_MS = 300;

const NOT_READ: AttachmentReadiness = {
  isShared: false,
  isKeeper: false,
  isHeld: false,
  servers: { current: [], grace: [], held: [] },
};

const hasServer = ({ current }: AttachmentReadiness['servers']) =>
  current.some((server) => server.startsWith('https:'));

/** The files of an open board. Brings what waits to its servers, for as long as the board is open. */
export function createAttachmentController(needs: AttachmentControllerNeeds): AttachmentController {
  const { session, person, clock, fetch, fetchWithProgress, isOnline, kept, sendNow } = needs;
  const changed = createListeners('files on cards');
  const completed = createListeners<[WaitingFile, Completion]>('files on cards');
  const journal = createUploadJournal(session, person);
  const jobs = new Map<string, Job>();
  const givenBack = new Set<string>();
  let known = NOT_READ;

  const uploader = startAttachmentUploader({
    ...needs,
    journal,
    onReadiness(readiness) {
      known = readiness;
      changed.tell();
    },
    onSending: changed.tell,
    onCompletion(file, completion) {
      completed.tell(file, completion);
      if (completion === 'attached' || completion === 'partial') void kept.keep(file.file.hash, file.envelope);
      // the others are to see it now, but small files that follow each other go out together
      const isLast = journal.files.every(({ saved, failures }) => saved.length > 0 || failures.length > 0);
      if (isLast && jobs.size === 0) sendNow();
    },
  });
  journal.onChange(changed.tell);

  const reader = createAttachmentReader({
    clock,
    fetch,
    isOnline,
    kept,
    signal: session.signal,
    readServers: async () => (await readiness()).servers,
    giveBack(file, envelope) {
      giveBackFile({ session, person, clock, fetch, fetchWithProgress, givenBack }, file, envelope).catch((error) => {
        if (session.current()) console.warn('boards: a file is not given back:', error);
      });
    },
    onChange: changed.tell,
  });

  async function readiness(): Promise<AttachmentReadiness> {
    known = await inspectAttachmentReadiness(needs);
    return known;
  }

  async function attachOne(cardId: string, file: File): Promise<AttachProblem | null> {
    if (file.size > MAX_ATTACHMENT_BYTES) return { kind: 'over-cap', file };
    if (file.size === 0) return { kind: 'empty', file };
    const id = crypto.randomUUID();
    const stop = new AbortController();
    const kept = keep({ id, cardId }, file, AbortSignal.any([session.signal, stop.signal]));
    const show = (shown: boolean) => {
      const { name, type, size } = file;
      jobs.set(id, { row: { id, cardId, name, type, size, shown }, stop, done: kept.catch(() => {}) });
      changed.tell();
    };
    const endWait = clock.later(() => show(true), SHOWN_AFTER_MS);
    show(false);
    try {
      await kept;
      uploader.begin();
      return null;
    } catch (error) {
      if (stop.signal.aborted || !session.current()) return null;
      const { name } = error as Error;
      if (name === 'QueueFullError') return { kind: 'queue-full' };
      console.warn('boards: a file is not kept:', error);
      return { kind: isFull(error) ? 'no-room' : 'not-kept', file };
    } finally {
      endWait();
      jobs.delete(id);
      changed.tell();
    }
  }

  async function keep(place: Pick<WaitingFile, 'id' | 'cardId'>, source: File, signal: AbortSignal): Promise<void> {
    try {
      await journal.retain(place.id, async (keepPiece) => {
        const sealed = await sealAttachment(source, signal, keepPiece);
        signal.throwIfAborted();
        const file = { ...place, ...sealed, createdAt: clock.nowMs() };
        await uploader.sendAhead({ ...file, saved: [], failures: [] });
        signal.throwIfAborted();
        return file;
      });
    } catch (error) {
      void uploader.cancel(place.id).catch(() => {});
      throw error;
    }
  }

  return {
    rows(card) {
      const files = {
        waiting: journal.files,
        sealing: [...jobs.values()].map(({ row }) => row),
        reading: reader.stateOf,
      };
      const { isShared, isHeld, servers } = known;
      return fileRows(card, files, {
        isHeld,
        lacksServer: isShared && !hasServer(servers),
        isOnline: isOnline(),
        current: servers.current,
        sending: uploader.sending,
      });
    },
    onChange: changed.add,
    onCompletion: completed.add,
    readiness,
    async attach(cardId, files) {
      const { isShared, servers } = await readiness();
      if (!isShared) return [{ kind: 'not-shared' }];
      // chosen files wait for a server, but a person who has not chosen yet hears of it first
      if (files.length === 0 && !hasServer(servers)) return [{ kind: 'no-servers' }];
      const problems: AttachProblem[] = [];
      for (const file of files) {
        const problem = await attachOne(cardId, file);
        if (problem) problems.push(problem);
        if (problem?.kind === 'queue-full' || problem?.kind === 'no-room') break;
      }
      return problems;
    },
    async share(file) {
      const standing = await session.turn([], async ({ doc }) =>
        attachmentState({ records: doc.getMap('records') }, file.cardId, file.id),
      );
      if (standing === 'removed') throw new Error('The imported file upload was removed; it will not be recreated');
      await journal.retain(file.id, async () => ({ ...file, createdAt: clock.nowMs() }));
      uploader.begin();
    },
    async remove(card, id) {
      const job = jobs.get(id);
      job?.stop.abort();
      await job?.done;
      await uploader.cancel(id);
      // the file may have come onto the card meanwhile
      const now = session.snapshot().records.find((each) => each.id === card.id);
      const attached = now?.attachments.find((each) => each.id === id);
      if (!attached) return 'never-attached';
      const text = `removed ${attached.name || 'a file'}`.slice(0, LONGEST_ACTIVITY_TEXT);
      const note = { authorPubkey: person, recordId: card.id, text };
      await session.dispatch({ type: 'removeAttachment', recordId: card.id, id }, note);
      const left = session.snapshot().records.flatMap((each) => each.attachments);
      if (left.some(({ hash }) => hash === attached.hash)) return 'taken-off';
      await kept.forget(attached.hash).catch((error) => console.warn('boards: a copy stays:', error));
      return 'taken-off';
    },
    async read(card, id, signal) {
      const file = card.attachments.find((each) => each.id === id);
      return file ? reader.read(file, signal) : null;
    },
    retry: uploader.retry,
    wake: uploader.wake,
    activity: () => ({
      encrypting: jobs.size,
      uploading: uploader.sending !== null,
      downloading: reader.running,
    }),
  };
}
