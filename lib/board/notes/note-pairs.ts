import type { ReceivedNote } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/** An event that brings a note of another device, or a part of one. */
export type NotePart = Pick<ReceivedNote, 'sh' | 'dg' | 'i' | 'of' | 'first'> & {
  readonly eventId: string;
  readonly createdAt: number;
  readonly receivedAt: number;
};

/** Which parts of a device's notes in one epoch stay: the first one that came, and those of the latest note. */
export type NoteSelection = {
  readonly first: string;
  /** None when they contradict each other. */
  readonly latest: readonly string[];
  readonly isComplete: boolean;
};

/** What is kept of one device. */
export type NotePair = { readonly participant: string; readonly device: string; readonly ids: readonly string[] };

export function selectNotePair(existing: readonly NotePart[], candidate: NotePart): NoteSelection {
  const known = existing.filter(({ eventId }) => eventId !== candidate.eventId);
  const all = [...known, candidate] as const;
  const first = known.find((part) => part.first) ?? known.toSorted(byArrival)[0] ?? candidate;
  const newest = all.reduce((latest, part) => (isLater(part, latest) ? part : latest));
  const group = all.filter(({ createdAt, sh }) => createdAt === newest.createdAt && sh === newest.sh);
  const places = new Set(group.map(({ i }) => i));
  const isSound = group.every(({ of, dg }) => of === newest.of && dg === newest.dg) && places.size === group.length;
  return {
    first: first.eventId,
    latest: isSound ? group.map(({ eventId }) => eventId) : [],
    isComplete: isSound && places.size === newest.of,
  };
}

export async function readNotePairs(
  { device }: BoardRows,
  boardId: string,
  epoch: number,
): Promise<readonly NotePair[]> {
  const row = await device.get(pairsId(boardId, epoch));
  return (row?.pairs ?? []) as readonly NotePair[];
}

export const writeNotePairs = (
  { device }: BoardRows,
  boardId: string,
  epoch: number,
  pairs: readonly NotePair[],
): Promise<void> => device.put({ id: pairsId(boardId, epoch), boardId, epoch, pairs });

/** Forgets what others had of the board in epochs that are over, and in `replaced`, in whose place another one has come. */
export async function pruneBelowEpoch(
  rows: BoardRows,
  boardId: string,
  epoch: number,
  replaced?: number,
): Promise<void> {
  for (const what of ['note-pairs', 'people']) {
    for (const { id, pairs = [] } of await rows.device.startingWith(`${what}:${boardId}:`)) {
      const of = Number(id.split(':').at(-1));
      if (of >= epoch && of !== replaced) continue;
      for (const { ids } of pairs as readonly NotePair[]) for (const each of ids) await rows.delete('signed', each);
      await rows.device.delete(id);
    }
  }
}

const pairsId = (boardId: string, epoch: number) => `note-pairs:${boardId}:${epoch}`;

const byArrival = (a: NotePart, b: NotePart) =>
  a.receivedAt - b.receivedAt || a.createdAt - b.createdAt || (a.eventId < b.eventId ? -1 : 1);

const isLater = (part: NotePart, other: NotePart) =>
  part.createdAt === other.createdAt ? part.sh < other.sh : part.createdAt > other.createdAt;
