import { randomBytes, toHex } from '../crypto/bytes.ts';
import { type Clock, every, nowSeconds } from '../flow/clock.ts';
import { createLife } from '../flow/life.ts';
import { createChangeHistory, type RoomChange } from './change-history.ts';
import type { MessageOptions } from './compose-message.ts';
import { type ControlOperation, encodeControlMessage } from './control-message.ts';
import type { ConversationLog } from './conversation-log.ts';
import { CONTROL_CHANNEL } from './logo-image.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';

/** A room session, or a background watch of a room. */
export type ChangingRoom = { channel(name: string): ConversationLog };

export type WatchOptions<Change> = {
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  /** The value that `onChange` got on the last visit. It is checked again. */
  readonly kept?: unknown;
  /**
   * Called when another change counts, or null when the author of the last one no longer belongs to the room. Keep the value
   * for the next visit.
   */
  onChange(change: Change | null): void;
};

/** One of the settings that members can change. */
export type ChangeKind<Change extends RoomChange> = {
  read(message: ChatMessage): Change | null;
  readKept(value: unknown): Change | null;
  textOf(change: Change): string;
  /** The control message that announces the change. */
  operation(change: Change): ControlOperation;
  readonly options?: (change: Change) => MessageOptions;
};

export type ChangeWatch<Change extends RoomChange> = {
  readonly closed: boolean;
  current(): Change | null;
  /** Announces a new change to the room. */
  make(change: Omit<Change, keyof RoomChange>): Promise<Change>;
  close(): void;
};

/**
 * Relays forget events. Besides, a new member cannot read messages under old keys, where only those of members are valid. So
 * the change is repeated.
 */
export const REPEAT_AFTER_SECONDS = 20 * 24 * 60 * 60;
/** Each device checks at a random moment, so that usually only one repeats a change. */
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

  /** Reads each message once, and again when its sender has repeated it under a newer key. */
  function readNew(messages: readonly ChatMessage[]): void {
    const words = new Map(messages.map((message) => [`${message.stream} ${messageKey(refOf(message))}`, message]));
    for (const [word, message] of words) {
      const change = read.has(word) ? null : kind.read(message);
      const { participant: by, stream, sentAt } = message;
      // a change that is dated ahead would win for days, so it is ignored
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
  // a log without a writer cannot repeat a change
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
