import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { untilAborted } from '../../../lib/flow/until-aborted.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import { packRequests } from './box-line.ts';
import type { HistoryIndex } from './history-index.ts';
import { type ImportPage, importHistoryFromRelays } from './import.ts';
import {
  addAndCount,
  disappears,
  type IndexCounts,
  isGiftWrap,
  privateMessageDocument,
  publicNoteDocuments,
} from './index-events.ts';
import type { OpenBox } from './open-box.ts';
import type { OpenedMessages } from './open-messages.ts';
import {
  advanceRecoveryWindows,
  type RecoveryProgress,
  type RecoveryWindow,
  recoveryWindowRequest,
  saveRecoveryProgress,
  skipRead,
  UNSETTLED_SECONDS,
  WINDOW_SECONDS,
} from './progress.ts';

/** What came of one relay and class. */
export type RunRow = Pick<
  ImportPage['receipt'],
  'relay' | 'terminal' | 'accepted' | 'duplicate' | 'invalid' | 'rejected'
> & {
  readonly class: RecoveryWindow['class'];
};

/** How a run stands. The same words are said of one that has ended. */
export type RunReport = {
  readonly rows: readonly RunRow[];
  readonly pages: number;
  /** Windows that have been read as far as this run wants to. */
  readonly finished: number;
  /** How much of all windows is done, from 0 to 1. */
  readonly share: number;
  /** Different events that relays gave. */
  readonly events: number;
  /** What the box has said, and how often. */
  readonly outcomes: ReadonlyMap<string, number>;
  readonly messages: IndexCounts;
  /** The box has them, and nobody here can read them. */
  readonly closed: number;
  readonly notes: IndexCounts;
  /** Larger than any relay carries to the box. */
  readonly tooLarge: number;
  /** Of one second, a relay has more than it gives. */
  readonly crowded: readonly string[];
  /** Why it ended before its time. */
  readonly problem: string | null;
};

type RunNeeds = {
  readonly progress: RecoveryProgress;
  /** Where it begins. */
  readonly windows: readonly RecoveryWindow[];
  readonly records: LargeRecords;
  readonly index: HistoryIndex;
  readonly box: Pick<OpenBox, 'ask' | 'read' | 'answers'>;
  openMessages(copies: readonly NostrEvent[]): Promise<OpenedMessages>;
  readonly clock: Clock;
  /** What is saved by then stays, and the next run goes on there. */
  readonly signal: AbortSignal;
  onReport(report: RunReport): void;
};

const NONE: IndexCounts = { stored: 0, duplicate: 0, retired: 0, full: 0, 'too-long': 0 };
const HAS_IT = ['stored', 'duplicate'];
const TOLD = ['recorded', 'duplicate'];
const TOO_LARGE = /too (large|big|long)|size/i;

const nameOf = (relay: string, side: RecoveryWindow['class']) => `${relay} ${side}`;

const untilOf = (windows: readonly RecoveryWindow[], name: string): number =>
  windows.find((window) => nameOf(window.relay, window.class) === name)?.until ?? 0;

const sum = (a: IndexCounts, b: IndexCounts): IndexCounts => ({
  stored: a.stored + b.stored,
  duplicate: a.duplicate + b.duplicate,
  retired: a.retired + b.retired,
  full: a.full + b.full,
  'too-long': a['too-long'] + b['too-long'],
});

export const EMPTY_REPORT: RunReport = {
  rows: [],
  pages: 0,
  finished: 0,
  share: 0,
  events: 0,
  outcomes: new Map(),
  messages: NONE,
  closed: 0,
  notes: NONE,
  tooLarge: 0,
  crowded: [],
  problem: null,
};

/**
 * Reads all windows at the same time. Each page is handed to the box, made searchable and remembered as read before its relay is
 * asked for the next one, so a run may end at any moment.
 */
export async function runRecovery(needs: RunNeeds): Promise<RunReport> {
  const { records, index, clock, signal, onReport } = needs;
  /** Whoever stops a run does not wait for a box, a relay or a signer. */
  const wanted = <T>(work: Promise<T>) => untilAborted(work, signal);
  const { person } = needs.progress;
  const outcomes = new Map<string, number>();
  const seen = new Set<string>();
  /** The box has answered for them in this run. */
  const settled = new Set<string>();
  const rows = new Map<string, RunRow>();
  /** How many seconds of each window are done. */
  const done = new Map<string, number>();
  let progress = { ...needs.progress, windows: needs.windows };
  let report = EMPTY_REPORT;
  const inTurn = createTurns();

  const isOver = () => signal.aborted || report.problem !== null;
  const note = (outcome: string) => outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
  function tell(news: Partial<RunReport>): void {
    const seconds = [...done.values()].reduce((sum, each) => sum + each, 0);
    const share = seconds / (needs.windows.length * WINDOW_SECONDS);
    report = { ...report, rows: [...rows.values()], events: seen.size, outcomes, share, ...news };
    onReport(report);
  }
  function endFor(error: unknown): void {
    if (!signal.aborted) report = { ...report, problem: messageOf(error) };
  }
  async function save(change: Partial<RecoveryProgress>): Promise<void> {
    progress = { ...progress, ...change };
    await saveRecoveryProgress(records, progress);
  }

  /** What the box has said lies on the relays as well, and is no history. */
  const passOverAnswers = () => save({ passedOver: [...new Set([...progress.passedOver, ...needs.box.answers])] });

  /** What was deleted while the box was away. */
  async function tellDeletions(): Promise<void> {
    for (const id of progress.untold) {
      if (isOver()) return;
      const reply = await wanted(needs.box.ask({ op: 'delete', id }));
      if (!reply.ok || !TOLD.includes(reply.outcomes[0] ?? '')) continue;
      await save({ untold: progress.untold.filter((each) => each !== id) });
    }
  }

  /** Gives those that the box has now. Null when it has not answered for all of them. */
  async function handOver(events: readonly NostrEvent[]): Promise<readonly NostrEvent[] | null> {
    const reply = await wanted(needs.box.ask({ op: 'retain', events })).catch((error) => {
      if (TOO_LARGE.test(messageOf(error))) return null;
      throw error;
    });
    if (!reply && events.length > 1) return handOverSingly(events);
    if (!reply) {
      report = { ...report, tooLarge: report.tooLarge + 1 };
      return [];
    }
    if (!reply.ok) {
      note(`box error: ${reply.code || 'unknown'}`);
      return null;
    }
    for (const outcome of reply.outcomes) note(outcome);
    for (const { id } of events) settled.add(id);
    return events.filter((_event, at) => HAS_IT.includes(reply.outcomes[at] ?? ''));
  }

  async function handOverSingly(events: readonly NostrEvent[]): Promise<readonly NostrEvent[] | null> {
    const kept: NostrEvent[] = [];
    for (const event of events) {
      const has = await handOver([event]);
      if (!has) return null;
      kept.push(...has);
    }
    return kept;
  }

  async function makeSearchable(events: readonly NostrEvent[]): Promise<void> {
    const { stored } = await index.known(events.map(({ id }) => id));
    const copies = events.filter((event) => isGiftWrap(event) && !stored.has(event.id));
    const messages = await wanted(needs.openMessages(copies));
    const found = Array.from(messages, ([id, message]) => privateMessageDocument(id, message, person));
    const known = events.filter((event) => isGiftWrap(event) && stored.has(event.id)).length;
    const added = await addAndCount(index, found);
    const notes = await addAndCount(index, publicNoteDocuments(events, person));
    report = {
      ...report,
      messages: sum(report.messages, { ...added, duplicate: added.duplicate + known }),
      closed: report.closed + copies.length - found.length,
      notes: sum(report.notes, notes),
    };
  }

  /** One page at a time, whichever relay gave it. Says whether the relay may be asked for the next one. */
  const takeInTurn = (page: ImportPage): Promise<boolean> =>
    inTurn(async () => {
      try {
        return await takePage(page);
      } catch (error) {
        endFor(error);
        return false;
      }
    });

  async function takePage({ receipt, events }: ImportPage): Promise<boolean> {
    if (isOver()) return false;
    const { relay, request, startedAt, terminal } = receipt;
    addRow(receipt);
    tell({});
    if (terminal !== 'complete' && terminal !== 'limited') return false;
    for (const { id } of events) if (!needs.box.answers.has(id)) seen.add(id);
    const { retired } = await index.known(events.map(({ id }) => id));
    const passedOver = new Set([...progress.passedOver, ...needs.box.answers]);
    const isNew = (event: NostrEvent) =>
      ![settled, retired, passedOver].some((ids) => ids.has(event.id)) && !disappears(event);
    const { requests, tooLarge } = packRequests(events.filter(isNew));
    report = { ...report, pages: report.pages + 1, tooLarge: report.tooLarge + tooLarge.length };
    const windows = advanceRecoveryWindows(progress.windows, [receipt]);
    const name = nameOf(relay, request.class);
    const before = done.get(name) ?? 0;
    const seconds = request.filter.until - untilOf(windows, name);
    const kept: NostrEvent[] = [];
    let isWhole = true;
    for (const [at, some] of requests.entries()) {
      const has = isOver() ? null : await handOver(some);
      await passOverAnswers();
      kept.push(...(has ?? []));
      isWhole = has !== null;
      if (!isWhole) break;
      done.set(name, before + (seconds * (at + 1)) / requests.length);
      tell({});
    }
    if (isWhole) done.set(name, before + seconds);
    await makeSearchable(kept);
    // these are read again next time: somebody may still write something of that date
    const unsettled = kept.filter(({ created_at }) => created_at > startedAt - UNSETTLED_SECONDS).map(({ id }) => id);
    await save({
      passedOver: [...progress.passedOver, ...unsettled],
      ...(isWhole && { windows }),
    });
    const crowded = `${relay} · ${new Date(request.filter.until * 1000).toISOString()}`;
    tell(receipt.isCrowded ? { crowded: [...report.crowded, crowded] } : {});
    return isWhole;
  }

  function addRow({ relay, request, terminal, accepted, duplicate, invalid, rejected }: ImportPage['receipt']): void {
    const name = nameOf(relay, request.class);
    const before = rows.get(name) ?? { accepted: 0, duplicate: 0, invalid: 0, rejected: 0 };
    rows.set(name, {
      relay,
      class: request.class,
      terminal,
      accepted: before.accepted + accepted,
      duplicate: before.duplicate + duplicate,
      invalid: before.invalid + invalid,
      rejected: before.rejected + rejected,
    });
  }

  async function readWindow({ relay, class: side }: RecoveryWindow): Promise<void> {
    const isThis = (window: RecoveryWindow) => window.relay === relay && window.class === side;
    const here = () => progress.windows.find(isThis) as RecoveryWindow;
    let left = WINDOW_SECONDS;
    let goesOn = true;
    while (goesOn && left > 0 && here().until > 0) {
      const begin = skipRead(here());
      progress = { ...progress, windows: progress.windows.map((window) => (isThis(window) ? begin : window)) };
      if (begin.until === 0) break;
      await importHistoryFromRelays({
        relays: [relay],
        requests: [recoveryWindowRequest(person, begin, left)],
        read: (...question) => wanted(needs.box.read(...question)),
        now: () => nowSeconds(clock),
        async take(page) {
          goesOn = await takeInTurn(page);
          return goesOn;
        },
      });
      left -= begin.until - here().until;
    }
    if (!goesOn) return;
    // there may have been less to read
    done.set(nameOf(relay, side), WINDOW_SECONDS);
    tell({ finished: report.finished + 1 });
  }

  try {
    await tellDeletions();
    await Promise.all(progress.windows.map(readWindow));
  } catch (error) {
    endFor(error);
  }
  // a page may still be under way when the run was stopped
  await inTurn(() => {});
  // one may have come late
  await passOverAnswers();
  tell({});
  return report;
}
