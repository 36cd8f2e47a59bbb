import { isRecord } from '../check.ts';

/**
 * Something that anybody who writes in a room can change for everybody, such as its name. Each change is a word on the control
 * channel, and the latest word holds.
 */
export type RoomChange = {
  readonly id: string;
  /** Milliseconds, by the clock of whoever made it. */
  readonly at: number;
  /** When the message was sent that told of it, in whole seconds. Others may repeat a change later. */
  readonly sentAt: number;
};

/** What a room knows of its keys, by their numbers. */
export type RoomKeysTold = {
  readonly epoch: number;
  /** When the room left that key, in whole seconds; null when it has not, or when this device cannot tell. */
  leftAt(epoch: number): number | null;
};

export type ChangeHistory<Change extends RoomChange> = {
  /** With the epoch in which it arrived; null for one that this device had kept. */
  add(change: Change, epoch: number | null): void;
  current(keys: RoomKeysTold): Change | null;
  /** Whether the change has been told since then. */
  wasTold(change: Change, since: number): boolean;
};

/** A message may still be on its way while the room moves to a new key. */
const LATE_SECONDS = 300;
const MOST_CHANGES = 500;

/** `textOf` settles which of two changes holds that claim to be the same one. */
export function createChangeHistory<Change extends RoomChange>(
  textOf: (change: Change) => string,
): ChangeHistory<Change> {
  /** The latest first. */
  let entries: readonly { readonly change: Change; readonly epoch: number | null }[] = [];

  const compare = (a: Change, b: Change) =>
    b.at - a.at || compareTexts(b.id, a.id) || compareTexts(textOf(b), textOf(a));

  return {
    add(change, epoch) {
      entries = [...entries, { change, epoch }]
        .toSorted((a, b) => compare(a.change, b.change) || b.change.sentAt - a.change.sentAt)
        .slice(0, MOST_CHANGES);
    },
    current(keys) {
      const holds = ({ change, epoch }: (typeof entries)[number]) => {
        if (epoch === null || epoch === keys.epoch) return true;
        // whoever was removed still has the old key, and must not have the last word under it
        return epoch < keys.epoch && change.sentAt <= (keys.leftAt(epoch) ?? Number.POSITIVE_INFINITY) + LATE_SECONDS;
      };
      return entries.find(holds)?.change ?? null;
    },
    wasTold: (change, since) =>
      entries.some(({ change: told, epoch }) => epoch !== null && told.sentAt >= since && compare(told, change) === 0),
  };
}

const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** The part of a kept change that all have. */
export function readKeptChange(value: unknown): RoomChange | null {
  if (!isRecord(value)) return null;
  const { id, at, sentAt } = value;
  const areTimes = Number.isSafeInteger(at) && Number.isSafeInteger(sentAt);
  return typeof id === 'string' && /^[0-9a-f]{32}$/.test(id) && areTimes
    ? { id, at: Number(at), sentAt: Number(sentAt) }
    : null;
}
