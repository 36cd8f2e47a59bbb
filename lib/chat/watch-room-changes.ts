import { randomBytes, toHex } from '../crypto/bytes.ts';
import { type Clock, every, nowSeconds } from '../flow/clock.ts';
import { createLife } from '../flow/life.ts';
import { createChangeHistory, type RoomChange } from './change-history.ts';
import type { MessageOptions } from './compose-message.ts';
import { type ControlOperation, encodeControlMessage } from './control-message.ts';
import type { ConversationLog } from './conversation-log.ts';
import { CONTROL_CHANNEL } from './logo-image.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';

/** A room session, or what watches a room in the background. */
export type ChangingRoom = { channel(name: string): ConversationLog };

export type WatchOptions<Change> = {
  readonly clock: Clock;
  /** From 0 to below 1. */
  readonly random: () => number;
  /** What `onChange` gave on the last visit. Checked anew. */
  readonly kept?: unknown;
  /** Another change holds now, or none: whoever made it does not belong to the room. To be kept for the next visit. */
  onChange(change: Change | null): void;
};

/** One of the things that can be changed. */
export type ChangeKind<Change extends RoomChange> = {
  read(message: ChatMessage): Change | null;
  readKept(value: unknown): Change | null;
  textOf(change: Change): string;
  /** What tells the room of it. */
  operation(change: Change): ControlOperation;
  readonly options?: (change: Change) => MessageOptions;
};

export type ChangeWatch<Change extends RoomChange> = {
  readonly closed: boolean;
  current(): Change | null;
  /** Tells the room. */
  make(change: Omit<Change, keyof RoomChange>): Promise<Change>;
  close(): void;
};

/**
 * Relays forget. And whoever joins under a new key cannot read what was said under the old one, where it counts only from those
 * who belong to the room. So it is said again.
 */
export const REPEAT_AFTER_SECONDS = 20 * 24 * 60 * 60;
/** Each device looks at a moment of its own; what one has repeated, the others need not. */
const LOOK_EVERY_MS = 30_000;

export function watchRoomChanges<Change extends RoomChange>(
  room: ChangingRoom,
  kind: ChangeKind<Change>,
  { clock, random, kept, onChange }: WatchOptions<Change>,
): ChangeWatch<Change> {
  const log = room.channel(CONTROL_CHANNEL);
  const life = createLife();
  const history = createChangeHistory(kind.textOf, log.counts);
  const { current } = history;
  const known = kind.readKept(kept);
  if (known) history.add(known, 'kept');

  let told = known;
  let read: ReadonlySet<string> = new Set();
  let isRepeating = false;

  function tell(): void {
    const change = current();
    if (change === told) return;
    told = change;
    onChange(change);
  }

  /** Each message once, and again when its sender has said it again under a newer key. */
  function readNew(messages: readonly ChatMessage[]): void {
    const words = new Map(messages.map((message) => [`${message.stream} ${messageKey(refOf(message))}`, message]));
    for (const [word, message] of words) {
      const change = read.has(word) ? null : kind.read(message);
      const { participant: by, stream, sentAt } = message;
      // nobody can claim the last word for days to come
      if (change && Math.floor(change.at / 1000) <= sentAt) history.add({ ...change, by, stream }, 'told');
    }
    read = new Set(words.keys());
    tell();
  }

  const say = (change: Change, carried?: true) =>
    log.send(
      encodeControlMessage({ ...kind.operation(change), ...(carried && { carried }) } as ControlOperation),
      kind.options?.(change),
    );

  async function repeatIfDue(): Promise<void> {
    const change = current();
    const since = nowSeconds(clock) - REPEAT_AFTER_SECONDS;
    if (!change || isRepeating || history.wasTold(change, log.stream, since)) return;
    isRepeating = true;
    try {
      await say(change, true);
    } catch (error) {
      console.warn('The room could not be reminded of its name or logo:', error);
    } finally {
      isRepeating = false;
    }
  }

  function look(): void {
    tell();
    void repeatIfDue();
  }

  function lookAgainAndAgain(): void {
    look();
    life.onClose(every(clock, LOOK_EVERY_MS, look));
  }

  life.onClose(log.onChange(readNew));
  // whoever cannot say anything has nothing to repeat
  if (!log.readOnly) {
    void log.firstAnswer.then(() => life.onClose(clock.later(lookAgainAndAgain, LOOK_EVERY_MS * (1 + random()))));
  }
  readNew(log.messages());

  return {
    get closed() {
      return !life.current();
    },
    current,
    async make(terms) {
      const at = clock.nowMs();
      if ((current()?.at ?? 0) >= at) {
        throw new Error(
          'Somebody has just changed this from a device whose clock is ahead. Try again in a few minutes.',
        );
      }
      const change = { ...terms, id: toHex(randomBytes(16)), at, sentAt: nowSeconds(clock) } as Change;
      await say(change);
      readNew(log.messages());
      return change;
    },
    close: () => void life.close(),
  };
}
