import { isHexKey, isRecord } from '../check.ts';
import type { LateWords } from './late-words.ts';

/**
 * Something that anybody who writes in a room can change for everybody, such as its name. Each change is a word on the control
 * channel, and the latest word that counts holds.
 */
export type RoomChange = {
  readonly id: string;
  /** Milliseconds, by the clock of whoever made it. */
  readonly at: number;
  /** When the message was sent that told of it, in whole seconds. Others may repeat a change later. */
  readonly sentAt: number;
  /** Who sent that message. Earlier versions kept neither this nor the stream. */
  readonly by?: string | undefined;
  /** Under which key it came: see `ChatMessage`. */
  readonly stream?: string | undefined;
};

export type ChangeHistory<Change extends RoomChange> = {
  /** `kept`: this device remembers it from an earlier visit. The room may have lost it. */
  add(change: Change, source: 'told' | 'kept'): void;
  /** The same object until another holds. */
  current(): Change | null;
  /** Whether the change has been told in this stream since then. */
  wasTold(change: Change, stream: string, since: number): boolean;
};

const MOST_CHANGES = 500;

/** `textOf` settles which of two changes holds that claim to be the same one. */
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
      // what an earlier version kept is judged by the word itself, once that is here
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

/** The part of a kept change that all have. */
export function readKeptChange(value: unknown): RoomChange | null {
  if (!isRecord(value)) return null;
  const { id, at, sentAt, by, stream } = value;
  const areTimes = Number.isSafeInteger(at) && Number.isSafeInteger(sentAt);
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id) || !areTimes) return null;
  const change = { id, at: Number(at), sentAt: Number(sentAt) };
  return isHexKey(by) && isHexKey(stream) ? { ...change, by, stream } : change;
}
