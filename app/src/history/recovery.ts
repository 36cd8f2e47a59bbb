import { runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { LockIfFree } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { MigrationBox } from '../people/boxes/migration-boxes.ts';
import type { PeopleInbox } from '../people/inbox/people-inbox.ts';
import type { HistoryIndex } from './history-index.ts';
import type { OpenBox } from './open-box.ts';
import { createMessageOpener } from './open-messages.ts';
import { progressText, recoveryQuestion, reportText, TEXTS } from './panel-texts.ts';
import { CLASSES, loadRecoveryProgress, recoveryWindows } from './progress.ts';
import { EMPTY_REPORT, type RunReport, runRecovery } from './run.ts';

/** Brings what relays hold of one person to a box of theirs, whenever they press for it. */
export interface Recovery {
  readonly isOn: boolean;
  /** Of the last run, or why there was none. */
  readonly status: string | null;
  readonly report: RunReport | null;
  /** How many windows the next run has. */
  readonly windows: number;
  /** To which it can go now. */
  readonly boxes: readonly MigrationBox[];
  /** Where it goes. Null when there is no box, or only one that others say is the person's. */
  readonly box: MigrationBox | null;
  /** By its key. */
  choose(node: string): void;
  start(): Promise<void>;
  stop(): void;
  onChange(listener: () => void): () => void;
}

export type HistoryNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly lockIfFree: LockIfFree;
  /** The progress of all runs. */
  readonly records: LargeRecords;
  readonly index: HistoryIndex;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  /** Those that hold at this moment. */
  boxes(): readonly MigrationBox[];
  /** Asks its owner's signer until the signal aborts. */
  openBox(node: string, signal: AbortSignal): Promise<OpenBox>;
};

export type RecoveryNeeds = HistoryNeeds & {
  inbox(): PeopleInbox;
  /** From which the person reads. */
  relays(): readonly string[];
  /** Throws why public relays may not be read now, and tells `end` when that changes. */
  hold(end: (reason: string) => void): () => void;
  nameOf(pubkey: string): string;
};

/** One run or deletion at a time, in all windows: they write the same progress. */
export const historyLock = (account: string) => `quendle.history.${account}`;

export function createRecovery(life: Life, needs: RecoveryNeeds): Recovery {
  const { account, clock, lockIfFree, records, index, dialogs, boxes, openBox, relays, hold } = needs;
  const changes = createListeners('history');
  let chosen: string | null = null;
  let run: AbortController | null = null;
  let status: string | null = null;
  let report: RunReport | null = null;

  function say(text: string | null): void {
    status = text;
    changes.tell();
  }

  function box(): MigrationBox | null {
    const offered = boxes();
    return offered.find(({ node }) => node === chosen) ?? offered.find(({ isOwn }) => isOwn) ?? null;
  }

  async function bring({ node, contact, isOwn }: MigrationBox, signal: AbortSignal): Promise<void> {
    const urls = relays();
    if (urls.length === 0) {
      say(TEXTS.noRelay);
      return;
    }
    const progress = await loadRecoveryProgress(records, account, node);
    const windows = recoveryWindows(progress, urls, nowSeconds(clock));
    const keeper = isOwn ? null : needs.nameOf(contact);
    const question = recoveryQuestion(windows.length, urls.length, node, keeper);
    const owner = { current: () => !signal.aborted, signal };
    if (!(await dialogs.confirmInRoom(owner, question))) return;
    report = EMPTY_REPORT;
    say(TEXTS.reading);
    const isDone = await runAttempt(owner, async ({ step, opened }) => {
      const opening = openBox(node, signal);
      // whoever stops does not wait until its relays have answered
      opened(() => void opening.then(({ close }) => close()).catch(() => {}));
      const line = await step(opening);
      const opener = createMessageOpener({ account, clock, inbox: needs.inbox() });
      opened(opener.close);
      report = await runRecovery({
        progress,
        windows,
        records,
        index,
        box: line,
        openMessages: opener.open,
        clock,
        signal,
        onReport(news) {
          report = news;
          say(progressText(news));
        },
      });
      opener.close();
      line.close();
      say(signal.aborted ? `${TEXTS.stopped} ${reportText(report)}` : reportText(report));
      return true;
    });
    if (!isDone) say(TEXTS.stopped);
  }

  return {
    get isOn() {
      return run !== null;
    },
    get status() {
      return status;
    },
    get report() {
      return report;
    },
    get windows() {
      return relays().length * CLASSES.length;
    },
    get boxes() {
      return boxes();
    },
    get box() {
      return box();
    },
    choose(node) {
      chosen = node;
      changes.tell();
    },
    async start() {
      const to = box();
      if (run || !to) return;
      const own = new AbortController();
      run = own;
      let release = () => {};
      try {
        let held: string | null = null;
        release = hold((reason) => {
          held = reason;
          own.abort();
        });
        const isFree = await lockIfFree(historyLock(account), async () => {
          await bring(to, AbortSignal.any([life.signal, own.signal]));
          return true;
        });
        if (!isFree) say(TEXTS.busy);
        if (held !== null) say(held);
      } catch (error) {
        say(messageOf(error));
      } finally {
        release();
        run = null;
        own.abort();
        changes.tell();
      }
    },
    stop() {
      run?.abort();
    },
    onChange: changes.add,
  };
}
