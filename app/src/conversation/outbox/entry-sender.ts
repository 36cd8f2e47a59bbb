import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import { LONGEST_PAUSE, pauseAfter } from '../../../../lib/chat/retry-pauses.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { EntryList } from './entry-list.ts';
import { createEntry, type Entry, stateAfter, wasPaused } from './outbox-entry.ts';
import {
  type HeldFiles,
  isTooOld,
  NotYetError,
  type PendingRecord,
  type PendingState,
  StorageStuckError,
} from './pending-message.ts';

/** How one message of the outbox gets to the relays. */
export type EntrySender = {
  /** Lets it go: at once, or when its hold ends. */
  start(entry: Entry): void;
  send(entry: Entry): Promise<void>;
  /** The person asks for it. */
  retry(entry: Entry): Promise<void>;
  /** A relay has taken it. */
  acknowledge(entry: Entry): void;
  /** None has, for now or for good. */
  failed(entry: Entry, error: unknown): void;
  /** For what may be out, and cannot be sent again as it is. Gives null when nobody can say. */
  settleIfKept(entry: Entry): Promise<boolean | null>;
  /** Another window has begun to send it. */
  leaveToOther(entry: Entry): void;
  /** What can still be undone goes now. Resolves when that has left this device, and whatever was about to leave it. */
  releaseHeld(): Promise<unknown>;
  /** Nothing more begins. */
  close(): void;
};

export type SenderNeeds = {
  readonly clock: Clock;
  /** Whether one of its relays is connected. */
  readonly connected: () => boolean;
  /** The person's own relay, while the room goes over that and no other. */
  readonly route?: () => string | null;
  /** Why nothing leaves for a while, as the person reads it. */
  readonly waitsFor?: (() => string | null) | undefined;
  /** Once for each message that a relay has taken. It stays saved until what this gives resolves: a relay keeps it. */
  readonly onAcknowledged: (record: PendingRecord) => unknown;
  /** A message was not sent because its state could not be saved first. */
  readonly onStorageHold: (error: unknown) => void;
};

const MOST_ATTEMPTS = 8;

const UNSAVED = 'Held, because this device could not save it.';
const MOVED_ON = 'It may have been sent before this conversation moved on.';
const NOBODY_SAYS = 'It may have been sent, and your relays do not say. Try again later.';

const SENDABLE: readonly PendingState[] = ['waiting', 'refused', 'unknown'];

export function createEntrySender(entries: EntryList, { clock, ...needs }: SenderNeeds): EntrySender {
  const { holds, changes } = entries;
  const currentRoute = () => needs.route?.() ?? null;
  /** Messages that are being saved as on their way, and go right after that. */
  const leaving = new Set<Promise<void>>();
  let isClosed = false;

  function runAfter(entry: Entry, milliseconds: number, run: () => void): void {
    entry.stopTimer();
    if (!isClosed) entry.stopTimer = clock.later(run, milliseconds);
  }

  function start(entry: Entry): void {
    const hold = entry.holdUntil - clock.nowMs();
    if (entry.state === 'holding' && hold > 0) {
      runAfter(entry, hold, () => start(entry));
    } else {
      if (entry.state === 'holding') entry.state = 'waiting';
      void send(entry);
    }
    changes.tell();
  }

  async function send(entry: Entry): Promise<void> {
    if (entry.held) await bringFiles(entry, entry.held);
    await dispatch(entry);
  }

  async function dispatch(entry: Entry): Promise<void> {
    let delivery: Promise<void> | undefined;
    const left = begin(entry).then((mayLeave) => {
      if (mayLeave) delivery = deliver(entry);
    });
    leaving.add(left);
    await left.finally(() => leaving.delete(left));
    await delivery;
  }

  const isPast = (entry: Entry) => entry.isOver || isTooOld(entry, nowSeconds(clock));

  function mayBegin(entry: Entry): boolean {
    if (isClosed || !entry.publish || !holds(entry) || !SENDABLE.includes(entry.state)) return false;
    return !entry.acknowledged && !entry.renewing && needs.connected();
  }

  /** Nobody has heard of the message by then, so it stays as it is until they are up. */
  async function bringFiles(entry: Entry, files: HeldFiles): Promise<void> {
    if (entry.uploading || !mayBegin(entry) || isPast(entry)) return;
    entry.stopTimer();
    const stop = new AbortController();
    Object.assign(entry, { uploading: true, stopUpload: () => stop.abort(), retryAt: null, hasGivenUp: false });
    changes.tell();
    try {
      await files.bring(stop.signal);
      Object.assign(entry, { uploading: false, storage: undefined, held: undefined });
    } catch (error) {
      entry.uploading = false;
      if (isClosed || !holds(entry)) return;
      // it was to be taken back, and that could not be saved
      if (stop.signal.aborted) sendAfter(entry, pauseAfter(1));
      else failed(entry, error);
    }
  }

  /** Gives whether it may leave now. From then on it may be out, and the next start has to know that. */
  async function begin(entry: Entry): Promise<boolean> {
    const { state } = entry;
    if (entry.held || !mayBegin(entry)) return false;
    if (isPast(entry)) {
      if (entry.isOver) void moveOn(entry);
      else if (entry.mayBeOut) void settleIfKept(entry);
      return false;
    }
    entry.stopTimer();
    const sending = { state: 'sending', holdUntil: clock.nowMs(), retryAt: null, reason: null, hasGivenUp: false };
    Object.assign(entry, sending);
    changes.tell();
    try {
      if (entry.durable) await entries.save();
    } catch (error) {
      Object.assign(entry, { state, reason: UNSAVED, hasGivenUp: true });
      changes.tell();
      if (holds(entry)) needs.onStorageHold(error);
      return false;
    }
    return holds(entry);
  }

  /** When the other window is gone without a word, this one goes on. */
  const leaveToOther = (entry: Entry) => sendAfter(entry, LONGEST_PAUSE);

  function sendAfter(entry: Entry, seconds: Seconds): void {
    entry.retryAt = clock.nowMs() + seconds * 1000;
    runAfter(entry, seconds * 1000, () => void send(entry));
    changes.tell();
  }

  async function deliver(entry: Entry): Promise<void> {
    try {
      if (entry.route !== currentRoute()) throw new ConversationClosedError();
      mustNotWait();
      await publish(entry);
    } catch (error) {
      if (!isClosed && holds(entry) && !entry.acknowledged) failed(entry, error);
      return;
    }
    acknowledge(entry);
  }

  function mustNotWait(): void {
    const awaited = needs.waitsFor?.();
    if (awaited) throw new NotYetError(awaited);
  }

  async function publish(entry: Entry): Promise<void> {
    try {
      await entry.publish?.(entry.event);
    } catch (error) {
      // the room has left the key of the message, and this device may still lack the new one
      if (error instanceof ConversationClosedError) mustNotWait();
      throw error;
    }
  }

  /**
   * Makes a message anew whose conversation has another key now. It waits for the person when it was written for their own relay alone, and
   * that is no longer the way, or when the conversation does not read a restored one as theirs.
   */
  async function moveOn(entry: Entry): Promise<void> {
    entry.hasGivenUp = !entry.mayBeOut;
    if (entry.renew && entry.publish && entry.route === currentRoute()) {
      await renew(entry).catch((error) => console.warn('A message could not be made anew under the new key:', error));
    } else if (entry.mayBeOut) await settleIfKept(entry);
  }

  function acknowledge(entry: Entry): void {
    if (entry.acknowledged) return;
    Object.assign(entry, { acknowledged: true, hasGivenUp: false });
    entry.stopTimer();
    changes.tell();
    void settleWhenKept(entry);
  }

  async function settleWhenKept(entry: Entry): Promise<void> {
    await needs.onAcknowledged(entry);
    if (entries.byId.get(entry.id) !== entry) return;
    entry.savedAs = null;
    if (entry.isShown) entries.drop(entry);
    if (entry.durable) await entries.saveIfPossible();
  }

  function failed(entry: Entry, error: unknown): void {
    const notYet = error instanceof NotYetError;
    entry.state = stateAfter(error, entry.mayBeOut);
    entry.mayBeOut = entry.state === 'unknown';
    entry.isOver = error instanceof ConversationClosedError;
    entry.reason = notYet ? error.message : null;
    const tries = notYet ? ++entry.waits : wasPaused(error) ? entry.failures : ++entry.failures;
    const again = notYet ? !(error instanceof StorageStuckError) : !entry.isOver && tries < MOST_ATTEMPTS;
    if (again) sendAfter(entry, pauseAfter(tries));
    else if (entry.isOver) void moveOn(entry);
    else entry.hasGivenUp = true;
    changes.tell();
    if (entry.durable) void entries.saveIfPossible();
  }

  async function settleIfKept(entry: Entry): Promise<boolean | null> {
    const isKept = entry.isKept ? await entry.isKept(entry.event) : false;
    if (!holds(entry) || isClosed) return isKept;
    if (isKept) {
      entries.drop(entry);
      if (entry.durable) await entries.saveIfPossible();
    } else if (isKept === false) {
      entry.hasGivenUp = true;
      if (entry.isOver) entry.reason = MOVED_ON;
    }
    changes.tell();
    return isKept;
  }

  /** Gives false where relays do not say whether it is out. They are asked again with the next connection. */
  async function renew(entry: Entry): Promise<boolean> {
    if (!entry.renew || entry.renewing || !holds(entry)) return true;
    entry.renewing = true;
    changes.tell();
    try {
      const isKept = entry.mayBeOut && (await settleIfKept(entry));
      if (isKept === null) return false;
      const renewed = holds(entry) ? await entry.renew(entry) : undefined;
      if (renewed && holds(entry))
        await replace(entry, createEntry({ ...entry, ...renewed, route: currentRoute() }, 'waiting'));
      return true;
    } finally {
      entry.renewing = false;
      changes.tell();
    }
  }

  /** In one step for all windows: where another one has settled the old message, the new one is dropped. */
  async function replace(old: Entry, fresh: Entry): Promise<void> {
    old.savedAs = fresh;
    try {
      if (old.durable) await entries.save();
    } catch (error) {
      old.savedAs = old;
      throw error;
    }
    if (entries.byId.get(old.id) !== old || old.savedAs !== fresh) return;
    entries.drop(old);
    entries.put(fresh);
    start(fresh);
  }

  return {
    start,
    send,
    async retry(entry) {
      Object.assign(entry, { failures: 0, waits: 0 });
      if (!isPast(entry)) await send(entry);
      else if (!(await renew(entry))) throw new Error(NOBODY_SAYS);
    },
    acknowledge,
    failed,
    settleIfKept,
    leaveToOther,
    releaseHeld() {
      const held = [...entries.byId.values()].filter((entry) => entry.state === 'holding' && holds(entry));
      for (const entry of held) {
        entry.state = 'waiting';
        void dispatch(entry);
      }
      return Promise.all(leaving);
    },
    close() {
      isClosed = true;
      for (const entry of entries.byId.values()) entry.stopTimer();
    },
  };
}
