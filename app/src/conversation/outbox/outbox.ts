import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createEntry, type Entry, isSaved, restoreEntry, stateAfter, toSaved } from './outbox-entry.ts';
import {
  isTooOld,
  NotYetError,
  type PendingMessage,
  type PendingRecord,
  type PendingState,
  type RenewedMessage,
  StorageStuckError,
} from './pending-message.ts';
import type { SavedMessages } from './saved-messages.ts';

/**
 * Everything that a person says in a room, or in private, leaves through here: it is held, kept, sent and sent again until a
 * relay has it. It ends with the visit; what is saved is there on the next one.
 */
export interface Outbox {
  /** How many messages no relay has yet. */
  readonly pending: number;
  /** In the order in which they came: all, or those of one conversation. */
  messages(channel?: string): readonly PendingRecord[];
  onChange(listener: () => void): () => void;

  /** Resolves when the message is saved; then sends it, after the hold. Rejects when it is not in the outbox. */
  add(message: PendingMessage, holdMs?: number): Promise<void>;
  /** Takes a message back that is not on its way. Null when it is too late; rejects when that cannot be saved. */
  take(id: string): Promise<PendingRecord | null>;
  /** Gives a message up, also one that may be out already. False while it is being sent. */
  discard(id: string): Promise<boolean>;
  /** The person asks for it. */
  retry(id: string): Promise<void>;
  /** The conversation shows these messages of this person. Rejects when that cannot be saved. */
  arrived(ids: Iterable<string>): Promise<void>;

  /** Brings back what was saved, before anything else is written. None of it is sent before `resume`. */
  restore(): Promise<readonly PendingRecord[]>;
  resume(id: string, way: Pick<PendingMessage, 'publish' | 'renew'>): void;
  /** A restored message that cannot be sent from its conversation any more. */
  strand(id: string): Promise<void>;

  /** There may be a connection again. */
  wake(): void;
  /** The room's storage may take files now. */
  wakeStorage(): void;
  /** Nothing more is sent. What still runs finds itself overtaken; an answer that comes late is only saved. */
  close(): void;
}

export type OutboxNeeds = {
  readonly saved: SavedMessages;
  readonly clock: Clock;
  /** Whether one of its relays is connected. */
  readonly connected: () => boolean;
  /** Once for each message that a relay has. */
  readonly onAcknowledged: (record: PendingRecord) => void;
  /** A message was not sent because its state could not be saved first. */
  readonly onStorageHold: (error: unknown) => void;
};

/** Not yet accepted messages that it may hold. */
const MOST_PENDING = 50;
const RETRY_SECONDS = [5, 15, 30] as const;
const LAST_RETRY_SECONDS = 60;
const MOST_ATTEMPTS = 8;

const UNSAVED = 'Held, because this device could not save it.';

const SENDABLE: readonly PendingState[] = ['waiting', 'refused', 'unknown'];
const EDITABLE: readonly PendingState[] = ['holding', 'waiting', 'refused', 'moved'];

export function createOutbox({ saved, clock, ...needs }: OutboxNeeds): Outbox {
  const entries = new Map<string, Entry>();
  const changes = createListeners();
  const onChange = changes.tell;
  let isClosed = false;

  const holds = (entry: Entry) => !isClosed && entries.get(entry.id) === entry;
  const countPending = () => [...entries.values()].filter(({ acknowledged }) => !acknowledged).length;

  /** Gives what another window has settled; it is gone from here as well. */
  async function save(): Promise<ReadonlySet<string>> {
    const settled = await saved.write(() => [...entries.values()].filter(isSaved).map(toSaved));
    for (const id of settled) {
      const entry = entries.get(id);
      if (entry && !entry.acknowledged) drop(entry);
    }
    if (settled.size > 0) onChange();
    return settled;
  }

  /**
   * For changes that may go unsaved: at worst the next start sends the same event once more, and relays and readers know
   * it by its id.
   */
  const saveIfPossible = () =>
    save().catch((error) => console.warn('The outbox could not save what has changed:', error));

  function drop(entry: Entry): void {
    entry.stopTimer();
    entries.delete(entry.id);
  }

  function runAfter(entry: Entry, milliseconds: number, run: () => void): void {
    entry.stopTimer();
    entry.stopTimer = clock.later(run, milliseconds);
  }

  /** Lets a message go: at once, or when its hold ends. */
  function start(entry: Entry): void {
    const hold = entry.holdUntil - clock.nowMs();
    if (entry.state === 'holding' && hold > 0) {
      runAfter(entry, hold, () => start(entry));
    } else {
      if (entry.state === 'holding') entry.state = 'waiting';
      void send(entry);
    }
    onChange();
  }

  async function send(entry: Entry): Promise<void> {
    const { state, publish } = entry;
    if (!publish || !holds(entry) || !SENDABLE.includes(state) || entry.acknowledged || entry.renewing) return;
    if (isTooOld(entry, nowSeconds(clock)) || !needs.connected()) return;
    entry.stopTimer();
    Object.assign(entry, { state: 'sending', retryAt: null, reason: null });
    onChange();
    try {
      // From here on it may be out, and the next start has to know that.
      if (entry.durable) await save();
    } catch (error) {
      Object.assign(entry, { state, reason: UNSAVED });
      if (!holds(entry)) return;
      onChange();
      return needs.onStorageHold(error);
    }
    if (!holds(entry)) return;
    try {
      await publish(entry.event);
    } catch (error) {
      if (holds(entry) && !entry.acknowledged) failed(entry, error);
      return;
    }
    acknowledge(entry);
    if (entry.durable) await saveIfPossible();
  }

  function acknowledge(entry: Entry): void {
    if (entry.acknowledged) return;
    entry.acknowledged = true;
    entry.stopTimer();
    if (!holds(entry)) return;
    needs.onAcknowledged(entry);
    onChange();
  }

  function failed(entry: Entry, error: unknown): void {
    const notYet = error instanceof NotYetError;
    entry.state = stateAfter(error);
    entry.reason = notYet ? error.message : null;
    const tries = notYet ? ++entry.waits : ++entry.failures;
    const again = notYet ? !(error instanceof StorageStuckError) : entry.state !== 'moved' && tries < MOST_ATTEMPTS;
    if (again) {
      const delay = 1000 * (RETRY_SECONDS[tries - 1] ?? LAST_RETRY_SECONDS);
      entry.retryAt = clock.nowMs() + delay;
      runAfter(entry, delay, () => void send(entry));
    }
    onChange();
    if (entry.durable) void saveIfPossible();
  }

  async function renew(entry: Entry): Promise<void> {
    if (!entry.renew || entry.renewing) return;
    entry.renewing = true;
    onChange();
    try {
      // Another window may have made it anew already.
      if (entry.durable) await save();
      const renewed = holds(entry) ? await entry.renew(entry) : undefined;
      if (!renewed || !holds(entry)) return;
      if (renewed === 'acknowledged') acknowledge(entry);
      else replace(entry, renewed);
      if (entry.durable) await saveIfPossible();
    } finally {
      entry.renewing = false;
      onChange();
    }
  }

  function replace(old: Entry, renewed: RenewedMessage): void {
    drop(old);
    const entry = createEntry({ ...old, ...renewed }, 'waiting');
    entries.set(entry.id, entry);
    start(entry);
  }

  /** Removes a message that is in one of these states, unless another window has begun to send it. */
  async function remove(id: string, states: readonly PendingState[]): Promise<PendingRecord | null> {
    const entry = entries.get(id);
    if (!entry || entry.acknowledged || entry.renewing || !states.includes(entry.state)) return null;
    drop(entry);
    onChange();
    try {
      if (entry.durable && (await save()).has(id)) return null;
    } catch (error) {
      // Saved as it is, it would be sent at the next start although the person has it back.
      entries.set(id, entry);
      start(entry);
      throw error;
    }
    return entry;
  }

  return {
    get pending() {
      return countPending();
    },
    messages: (channel) =>
      [...entries.values()].filter((entry) => !isClosed && (channel === undefined || entry.channel === channel)),
    onChange: changes.add,

    async add(message, holdMs = 0) {
      if (entries.has(message.id)) throw new Error('pending message already exists');
      if (countPending() >= MOST_PENDING) throw new Error('pending-message storage is full');
      // Held at least until it is saved.
      const entry = createEntry(message, 'holding', clock.nowMs() + holdMs);
      entries.set(entry.id, entry);
      try {
        if (entry.durable) await save();
      } catch (error) {
        drop(entry);
        throw error;
      }
      start(entry);
    },

    take: (id) => remove(id, EDITABLE),
    discard: async (id) => (await remove(id, [...EDITABLE, 'unknown'])) !== null,

    async retry(id) {
      const entry = entries.get(id);
      if (!entry) return;
      Object.assign(entry, { failures: 0, waits: 0 });
      await (isTooOld(entry, nowSeconds(clock)) ? renew(entry) : send(entry));
    },

    async arrived(ids) {
      if (entries.size === 0) return;
      const here = [...ids].flatMap((id) => entries.get(id) ?? []);
      for (const entry of here) {
        acknowledge(entry);
        drop(entry);
      }
      if (here.length > 0) onChange();
      if (here.some(({ durable }) => durable)) await save();
    },

    async restore() {
      if (entries.size > 0) throw new Error('restore pending messages before adding any');
      const restored = (await saved.read(MOST_PENDING))
        .filter(({ id }) => !entries.has(id))
        .map((message) => restoreEntry(message));
      if (isClosed) return [];
      for (const entry of restored) entries.set(entry.id, entry);
      onChange();
      return restored;
    },

    resume(id, way) {
      const entry = entries.get(id);
      if (entry) start(Object.assign(entry, way));
    },

    async strand(id) {
      const entry = entries.get(id);
      if (!entry) return;
      entry.state = 'moved';
      onChange();
      await saveIfPossible();
    },

    /** What relays refused waits for its time, which may have come while there was no connection. */
    wake() {
      const now = clock.nowMs();
      for (const entry of entries.values()) {
        const { state, reason, retryAt } = entry;
        const stuck = reason !== null && retryAt === null;
        const due = retryAt !== null && retryAt <= now;
        if (due || state === 'unknown' || (state === 'waiting' && !stuck)) void send(entry);
      }
    },

    wakeStorage() {
      for (const entry of entries.values()) if (entry.storage && entry.state === 'waiting') void send(entry);
    },

    close() {
      isClosed = true;
      changes.clear();
      for (const entry of entries.values()) entry.stopTimer();
    },
  };
}
