import { wipe } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import { messageOf } from '../../message-of.ts';
import { entriesOf } from '../document/shared-map.ts';
import type { DeviceOnBoard } from '../keys/signing-keys.ts';
import { type AttachmentReadiness, inspectAttachmentReadiness } from '../places/board-servers.ts';
import type { BoardSession } from '../ports.ts';
import { deviceKey } from '../session/installation.ts';
import type { WriterHold } from '../view.ts';
import { mayPass } from '../waiting-files/upload-failure.ts';
import { isDone, isGivenUp, type WaitingFile, withCopy, withFailure } from '../waiting-files/waiting-file.ts';
import { type Completion, completeAttachmentUpload } from './complete.ts';
import type { UploadJournal } from './journal.ts';
import { type NextUpload, nextUpload } from './next-upload.ts';
import { type UploadNeeds, uploadToServer } from './upload.ts';

export type UploaderNeeds = Pick<UploadNeeds, 'clock' | 'fetch' | 'fetchWithProgress'> & {
  readonly session: BoardSession;
  readonly person: string;
  readonly journal: UploadJournal;
  /** Where the board keeps its files was read anew. */
  onReadiness(readiness: AttachmentReadiness): void;
  onSending(): void;
  onCompletion(file: WaitingFile, completion: Completion): void;
};

/** What is on its way now. */
export type Sending = { readonly id: string; readonly server: string; readonly sent: number; readonly total: number };

export type AttachmentUploader = {
  readonly sending: Sending | null;
  /**
   * For a file that is to be stored next: a large one keeps the disk busy as long as the line. Resolves once it is on its way, or has to wait
   * for its turn. Then it is stored, and `begin` follows, or else `cancel`.
   */
  sendAhead(file: WaitingFile): Promise<void>;
  /** A new file waits. */
  begin(): void;
  /** Asks all servers again, as when the network is back. */
  wake(): void;
  /** Tries a file again, also on servers that have refused it. */
  retry(id: string): Promise<void>;
  /** Stops uploading a file. If it is on its card already, it stays there. */
  cancel(id: string): Promise<void>;
};

/** After so many failures in a row, a server is left alone for so long. */
const PAUSES_MS = [30_000, 120_000, 600_000, 1_800_000];
/** While something waits: the board may have got other servers, or may send again. */
const LOOK_AGAIN_MS = 30_000;

/** Brings a board's files to its servers, one after the other, for as long as the board is open here. */
export function startAttachmentUploader(needs: UploaderNeeds): AttachmentUploader {
  const { session, journal, clock } = needs;
  const pauses = createPauses(clock);
  const leaving = new Set<string>();
  let sending: Sending | null = null;
  let stop = new AbortController();
  let completing: Promise<unknown> = Promise.resolve();
  let isRunning = false;
  let isAskedAgain = false;
  let endWait = () => {};

  async function run(first = async () => {}): Promise<void> {
    if (isRunning) {
      isAskedAgain = true;
      return;
    }
    isRunning = true;
    endWait();
    try {
      await first();
      do {
        isAskedAgain = false;
        await journal.load();
        while (await pass()) {}
      } while (isAskedAgain);
    } catch (error) {
      if (session.current()) console.warn('boards: files wait:', messageOf(error));
    }
    isRunning = false;
    if (session.current() && journal.files.length > 0) endWait = clock.later(() => void run(), LOOK_AGAIN_MS);
  }

  /** Says whether there may be more to do at once. */
  async function pass(): Promise<boolean> {
    if (journal.files.length === 0) return false;
    const readiness = await inspectAttachmentReadiness(needs);
    needs.onReadiness(readiness);
    if (!readiness.isShared || readiness.isHeld) return false;
    const { current } = readiness.servers;
    await settleAll(current);
    const next = nextUpload(staying(), current, pauses.has);
    if (next) await send(next);
    return next !== null;
  }

  const staying = () => journal.files.filter(({ id }) => !leaving.has(id));

  /** Once a server has a file, the others are to see it. Whatever waits for nothing more, goes. */
  async function settleAll(current: readonly string[]): Promise<void> {
    const cards = await readCards(session);
    const isDue = (file: WaitingFile) =>
      !cards.has(file.cardId) || (file.saved.length > 0 && (file.attachedAt === undefined || isDone(file, current)));
    for (let file = staying().find(isDue); file; file = staying().find(isDue)) {
      const completed = completeAttachmentUpload(needs, file, current);
      completing = completed.catch(() => {});
      const completion = await completed;
      await journal.load();
      needs.onCompletion(file, completion);
    }
    const now = clock.nowMs();
    for (const file of staying()) if (isGivenUp(file, now)) await journal.release(file.id);
  }

  async function sendUnstored(file: WaitingFile, onItsWay: () => void): Promise<void> {
    const { isShared, isHeld, servers } = await inspectAttachmentReadiness(needs);
    const next = isShared && !isHeld ? nextUpload([file], servers.current, pauses.has) : null;
    if (next) await send(next, onItsWay);
  }

  async function send({ file, server }: NextUpload, onItsWay = () => {}): Promise<void> {
    const { id, envelope } = file;
    const show = (sent: number) => {
      sending = { id, server, sent, total: envelope.size };
      needs.onSending();
    };
    stop = new AbortController();
    const signal = AbortSignal.any([session.signal, stop.signal]);
    // from now on it can be cancelled
    show(0);
    let device: DeviceOnBoard | null = null;
    try {
      device = await readDevice(session);
      signal.throwIfAborted();
      const sent = uploadToServer(server, file, device, { ...needs, signal, onSent: show });
      onItsWay();
      const reason = await sent;
      if (reason && mayPass(reason)) pauses.add(server);
      else pauses.delete(server);
      await journal.change(id, (kept) => (reason ? withFailure(kept, { server, reason }) : withCopy(kept, server)));
    } catch (error) {
      if (!stop.signal.aborted) throw error;
    } finally {
      if (device) wipe(device.deviceSecretKey);
      sending = null;
      needs.onSending();
    }
  }

  const isSecondCopy = () => journal.files.some(({ id, saved }) => id === sending?.id && saved.length > 0);

  session.onClose(() => endWait());
  let shownHold: WriterHold | undefined;
  session.onClose(
    session.subscribe(({ ended, holdReason }) => {
      const isNew = Boolean(ended) || holdReason !== shownHold;
      shownHold = holdReason;
      if (!isNew || journal.files.length === 0) return;
      // what waited has gone with the board's end
      if (ended) stop.abort();
      void run();
    }),
  );
  const wake = () => {
    pauses.clear();
    void run();
  };
  void run();

  return {
    get sending() {
      return sending;
    },
    async sendAhead(file) {
      if (isRunning) return;
      await new Promise<void>((resolve) => void run(() => sendUnstored(file, resolve)).then(resolve));
    },
    begin() {
      // a file that the others can't see yet does not wait for a copy that may take hours
      if (isSecondCopy()) stop.abort();
      void run();
    },
    wake,
    async retry(id) {
      await journal.change(id, (file) => ({ ...file, failures: [] }));
      wake();
    },
    async cancel(id) {
      leaving.add(id);
      if (sending?.id === id) stop.abort();
      await completing;
      await journal.release(id).finally(() => leaving.delete(id));
    },
  };
}

const readCards = (session: BoardSession): Promise<ReadonlySet<string>> =>
  session.turn([], async ({ doc }) => new Set(entriesOf(doc.getMap('records')).map(([id]) => id)));

/** Reads this device's key on the board, which the caller wipes. */
export const readDevice = (session: BoardSession): Promise<DeviceOnBoard> =>
  session.turn(['device', 'epochs'], async ({ rows, counters }) => {
    const epoch = await rows.get('epochs', counters.currentEpoch);
    if (!epoch) throw new Error('Current board record is unavailable');
    const { secretKey } = await deviceKey(rows);
    return { boardId: session.boardId, epoch: epoch.keys, deviceSecretKey: secretKey };
  });

/** Servers that have just failed. */
function createPauses(clock: Clock) {
  const failed = new Map<string, { readonly failures: number; readonly until: number }>();
  const has = (server: string) => clock.steadyMs() < (failed.get(server)?.until ?? 0);
  return {
    has,
    add(server: string) {
      const { failures = 0 } = failed.get(server) ?? {};
      // several files may hear of the same trouble
      const next = has(server) ? failures : Math.min(failures + 1, PAUSES_MS.length);
      failed.set(server, { failures: next, until: clock.steadyMs() + (PAUSES_MS[next - 1] ?? 0) });
    },
    delete: (server: string) => failed.delete(server),
    clear: () => failed.clear(),
  };
}
