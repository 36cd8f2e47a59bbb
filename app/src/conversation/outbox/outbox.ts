import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import { createEntryList } from './entry-list.ts';
import { createEntrySender, type SenderNeeds } from './entry-sender.ts';
import { createEntry, type Entry, isListed, isSettled, isTaken, mayBeOwnCopy } from './outbox-entry.ts';
import type { PendingMessage, PendingRecord, PendingState } from './pending-message.ts';
import type { SavedMessages } from './saved-messages.ts';

/**
 * Everything that a person says in a room, or in private, leaves through here: it is held, kept, sent and sent again until a
 * relay keeps it. It ends with the visit; what is saved is there on the next one.
 */
export interface Outbox {
  /** How many messages no relay has taken yet. */
  readonly pending: number;
  /**
   * The messages in the order in which they came: all, or those of one conversation. Without those that it shows, unless the
   * person has to decide about them.
   */
  messages(channel?: string): readonly PendingRecord[];
  /** Whether it still has the message in hand, and the person need not decide anything. */
  isUnsent(id: string): boolean;
  onChange(listener: () => void): () => void;

  /** Resolves when the message is saved; then sends it, after the hold. Rejects when it is not in the outbox. */
  add(message: PendingMessage, holdMs?: number): Promise<void>;
  /** Takes a message back that is not on its way. Null when it is too late; rejects when that cannot be saved. */
  take(id: string): Promise<PendingRecord | null>;
  /** Gives a message up, also one that may be out already. False when it is being sent, or another window was quicker. */
  discard(id: string): Promise<boolean>;
  /** The person asks for it. Rejects when it stays as it is, with the reason. */
  retry(id: string): Promise<void>;
  /** The conversation shows these messages of this person, with a mark that says how far they have come. */
  shown(ids: Iterable<string>): void;
  /**
   * It has them from a relay: one has taken them, whatever becomes of their publication. Of messages from an earlier visit that
   * says nothing, since this device may have kept them itself. Rejects when that cannot be saved.
   */
  arrived(ids: Iterable<string>): Promise<void>;
  /** Relays have taken it, and none keeps it: the next visit sends it again. */
  lost(id: string): void;

  /** Brings back what was saved, before anything else is written. None of it is sent before `resume`. */
  restore(): Promise<readonly PendingRecord[]>;
  /**
   * Takes over what other windows have saved: all of it once one of them has left the room, otherwise what none of them has
   * changed since the last time. `resume` sends it.
   */
  takeOver(hasOneLeft: boolean): Promise<readonly PendingRecord[]>;
  resume(id: string, way: Pick<PendingMessage, 'publish' | 'isKept' | 'renew' | 'held'>): void;
  /** A restored message that its conversation does not take any more. */
  strand(id: string, way: Pick<PendingMessage, 'isKept' | 'renew'>): void;

  /** There may be a connection again. */
  wake(): void;
  /** The room's storage may take files now. */
  wakeStorage(): void;
  /**
   * The room is being left: what can still be undone goes out, and the outbox closes. Resolves when that has gone, and what was sent
   * just before.
   */
  leave(): Promise<void>;
  /** Nothing more is sent. What still runs finds itself overtaken; an answer that comes late is only saved. */
  close(): void;
}

export type OutboxNeeds = SenderNeeds & { readonly saved: SavedMessages };

/** Messages that it may hold. Those that a relay has taken make room for others. */
const MOST_PENDING = 50;

const EDITABLE: readonly PendingState[] = ['holding', 'waiting', 'refused', 'moved'];

export function createOutbox({ saved, ...needs }: OutboxNeeds): Outbox {
  const { clock } = needs;
  const entries = createEntryList(saved);
  const { byId, changes, put, drop } = entries;
  const sender = createEntrySender(entries, needs);
  let isClosed = false;

  const all = () => [...byId.values()];
  const countPending = () => all().filter((entry) => !isTaken(entry)).length;
  const find = (ids: Iterable<string>) => (byId.size === 0 ? [] : [...ids].flatMap((id) => byId.get(id) ?? []));

  /** Removes a message that is in one of these states, unless another window has begun to send it. */
  async function remove(id: string, states: readonly PendingState[]): Promise<Entry | null> {
    const entry = byId.get(id);
    if (!entry || entry.acknowledged || entry.renewing || !entries.holds(entry)) return null;
    if (!states.includes(entry.state)) return null;
    entry.stopTimer();
    entry.stopUpload();
    entry.savedAs = null;
    changes.tell();
    try {
      if (entry.durable) await entries.save();
    } catch (error) {
      // Saved as it is, it would be sent at the next start although the person has it back.
      entry.savedAs = entry;
      sender.start(entry);
      throw error;
    }
    // another window has settled it, or a relay has given it back
    if (byId.get(id) !== entry || entry.acknowledged) return null;
    if (entry.savedAs) {
      sender.leaveToOther(entry);
      return null;
    }
    drop(entry);
    return entry;
  }

  function shown(ids: Iterable<string>): void {
    const here = find(ids).filter(({ isShown }) => !isShown);
    for (const entry of here) {
      entry.isShown = true;
      if (isSettled(entry)) drop(entry);
      // the conversation can read it after all, and this device may have kept it: only relays know whether it is out
      else if (entry.isOver && entry.isRestored) void sender.settleIfKept(entry);
    }
    if (here.length > 0) changes.tell();
  }

  function close(): void {
    isClosed = true;
    changes.clear();
    sender.close();
  }

  return {
    get pending() {
      return countPending();
    },
    messages: (channel) =>
      all().filter((entry) => !isClosed && isListed(entry) && (channel === undefined || entry.channel === channel)),
    isUnsent: (id) => byId.get(id)?.hasGivenUp === false,
    onChange: changes.add,

    async add(message, holdMs = 0) {
      if (byId.has(message.id)) throw new Error('pending message already exists');
      if (countPending() >= MOST_PENDING) throw new Error('pending-message storage is full');
      const tooMany = Math.max(0, byId.size + 1 - MOST_PENDING);
      for (const taken of all().filter(isTaken).slice(0, tooMany)) drop(taken);
      // Held at least until it is saved.
      const entry = createEntry({ ...message, route: needs.route?.() }, 'holding', clock.nowMs() + holdMs);
      put(entry);
      try {
        if (entry.durable) await entries.save();
      } catch (error) {
        drop(entry);
        throw error;
      }
      sender.start(entry);
    },

    take: (id) => remove(id, EDITABLE),
    async discard(id) {
      const entry = await remove(id, [...EDITABLE, 'unknown']);
      entry?.held?.drop();
      return entry !== null;
    },

    async retry(id) {
      const entry = byId.get(id);
      if (entry) await sender.retry(entry);
    },

    shown,

    async arrived(ids) {
      shown(ids);
      const taken = find(ids).filter((entry) => !mayBeOwnCopy(entry));
      for (const entry of taken) {
        sender.acknowledge(entry);
        entry.savedAs = null;
      }
      if (taken.some(({ durable }) => durable)) await entries.save();
    },

    lost(id) {
      const entry = byId.get(id);
      if (!entry || entry.savedAs) return;
      entry.savedAs = entry;
      if (entry.durable) void entries.saveIfPossible();
    },

    async restore() {
      if (byId.size > 0) throw new Error('restore pending messages before adding any');
      const restored = await entries.read(MOST_PENDING);
      return isClosed ? [] : restored;
    },

    async takeOver(hasOneLeft) {
      try {
        const left = await entries.read(MOST_PENDING - byId.size, !hasOneLeft);
        return isClosed ? [] : left;
      } catch (error) {
        // the person has read it when the room was opened, and would read it again each minute
        console.warn('What other windows have not sent could not be read:', error);
        return [];
      }
    },

    resume(id, way) {
      const entry = byId.get(id);
      if (entry) sender.start(Object.assign(entry, way));
    },

    strand(id, way) {
      const entry = byId.get(id);
      if (entry) sender.failed(Object.assign(entry, way), new ConversationClosedError());
    },

    /** What relays refused waits for its time, which may have come while there was no connection. */
    wake() {
      const now = clock.nowMs();
      for (const entry of byId.values()) {
        const { state, reason, retryAt } = entry;
        const stuck = reason !== null && retryAt === null;
        const due = retryAt !== null && retryAt <= now;
        if (due || state === 'unknown' || (state === 'waiting' && !stuck)) void sender.send(entry);
      }
    },

    wakeStorage() {
      for (const entry of byId.values()) {
        if (entry.storage && (entry.state === 'waiting' || entry.state === 'unknown')) void sender.send(entry);
      }
    },

    async leave() {
      const released = sender.releaseHeld();
      close();
      await released;
    },
    close,
  };
}
