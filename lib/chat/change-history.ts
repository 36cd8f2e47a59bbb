import { isHexKey, isRecord } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import type { LateWords } from './late-words.ts';

/**
 * A setting that every writing member can change for the whole room, such as its name. Each change is a message on the control
 * channel, and the latest valid one counts.
 */
export type RoomChange = {
  readonly id: string;
  /** Milliseconds, by the clock of the member who made it. */
  readonly at: number;
  /** When the message with the change was sent. Other members may repeat a change later. */
  readonly sentAt: Seconds;
  /** The sender of that message. Earlier versions kept neither this nor the stream. */
  readonly by?: string | undefined;
  /** The key under which the message came: see `ChatMessage`. */
  readonly stream?: string | undefined;
};

export type ChangeHistory<Change extends RoomChange> = {
  /** `kept`: the change comes from this device's storage. The relays may have lost it. */
  add(change: Change, source: 'told' | 'kept'): void;
  /** The change that counts. It is the same object until another counts. */
  current(): Change | null;
  /** Whether the change has been sent in this stream since then. */
  wasTold(change: Change, stream: string, since: Seconds): boolean;
};

const MOST_CHANGES = 500;

/** `textOf` decides between two changes with the same time and id. */
export function createChangeHistory<Change extends RoomChange>(
  textOf: (change: Change) => string,
  counts: LateWords['counts'],
): ChangeHistory<Change> {
  /** The latest first. */
  let entries: readonly { readonly change: Change; readonly source: 'told' | 'kept' }[] = [];

  const compare = (a: Change, b: Change) =>
    b.at - a.at || compareTexts(b.id, a.id) || compareTexts(textOf(b), textOf(a));

  const holds = ({ by, stream, sentAt }: Change) =>
    by === undefined || stream === undefined || counts({ participant: by, stream, sentAt });

  return {
    add(change, source) {
      // a change from storage of an earlier version has no sender, so it gives way to its message once that is here
      const others = entries.filter(({ change: known }) => known.by !== undefined || compare(known, change) !== 0);
      entries = [...others, { change, source }]
        .toSorted((a, b) => compare(a.change, b.change) || b.change.sentAt - a.change.sentAt)
        .slice(0, MOST_CHANGES);
    },
    current: () => entries.find(({ change }) => holds(change))?.change ?? null,
    wasTold: (change, stream, since) =>
      entries.some(
        ({ change: told, source }) =>
          source === 'told' && told.stream === stream && told.sentAt >= since && compare(told, change) === 0,
      ),
  };
}

const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

/** The fields that all kept changes have. */
export function readKeptChange(value: unknown): RoomChange | null {
  if (!isRecord(value)) return null;
  const { id, at, sentAt, by, stream } = value;
  const areTimes = Number.isSafeInteger(at) && Number.isSafeInteger(sentAt);
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id) || !areTimes) return null;
  const change = { id, at: Number(at), sentAt: Number(sentAt) };
  return isHexKey(by) && isHexKey(stream) ? { ...change, by, stream } : change;
}
