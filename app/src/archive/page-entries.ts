import { type ArchiveSelection, compareNewestFirst } from '../../../lib/chat/archive-port.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';

/** What the index of a stream says about one event. */
export type ArchiveEntry = readonly [createdAt: Seconds, id: string, isQuiet: boolean];

/** Newest first. */
export type Entries = readonly ArchiveEntry[];

/** What the head of a stream says about one page: where it stands, its last entry and how many it has. */
export type PageNote = readonly [key: string, createdAt: Seconds, id: string, count: number];

/** Pages never overlap: every entry of one comes before every entry of the next. */
export type PageNotes = readonly PageNote[];

export type PageChange = {
  readonly notes: PageNotes;
  /** Pages to be written, by their key. */
  readonly written: ReadonlyMap<string, Entries>;
  /** Keys of pages that are empty now. */
  readonly emptied: readonly string[];
  /** The oldest entries, for which there was no room. */
  readonly dropped: Entries;
};

/** Where an entry stands among the others. */
type Position = readonly [createdAt: Seconds, id: string, ...unknown[]];
type OpenPage = (note: PageNote) => Promise<Entries>;

const MOST_ENTRIES = 128;
const CUT_AFTER = 64;

/** Adds entries, leaves out those that are `lost`, and keeps the newest `most`. Only pages that it needs are opened. */
export async function changePages(
  notes: PageNotes,
  added: Entries,
  most: number,
  open: OpenPage,
  lost: Entries = [],
): Promise<PageChange> {
  const groups = groupByPage(notes, added);
  const losses = groupByPage(notes, lost);
  const written = new Map<string, Entries>();
  const emptied: string[] = [];
  const write = (key: string, entries: Entries): PageNote => {
    written.set(key, entries);
    const [createdAt, id] = entries[entries.length - 1] as ArchiveEntry;
    return [key, createdAt, id, entries.length];
  };

  const changed = await Promise.all(
    (notes.length > 0 ? notes : [null]).map(async (note) => {
      const [group, loss] = [groups.get(note), losses.get(note)];
      const held = (group || loss) && note ? await open(note) : [];
      const sound = loss ? held.filter(([, id]) => !loss.some(([, lostId]) => id === lostId)) : held;
      const entries = group ? mergeEntries(sound, group) : sound;
      if (entries === held) return note ? [note] : [];
      if (entries.length === 0) {
        if (note) emptied.push(note[0]);
        return [];
      }
      return cut(entries).map((part, index) => write(index === 0 && note ? note[0] : crypto.randomUUID(), part));
    }),
  );
  const pages = changed.flat();

  const dropped: ArchiveEntry[] = [];
  let excess = pages.reduce((sum, [, , , count]) => sum + count, 0) - most;
  while (excess > 0) {
    const last = pages.pop() as PageNote;
    const [key, , , count] = last;
    const entries = written.get(key) ?? (await open(last));
    const room = Math.max(0, count - excess);
    dropped.push(...entries.slice(room));
    excess -= count - room;
    if (room > 0) {
      pages.push(write(key, entries.slice(0, room)));
    } else {
      written.delete(key);
      emptied.push(key);
    }
  }
  return { notes: pages, written, emptied, dropped };
}

/** Opens pages from the newest on, until there is enough. */
export async function chooseEntries(notes: PageNotes, selection: ArchiveSelection, open: OpenPage): Promise<Entries> {
  const { limit, since = Number.NEGATIVE_INFINITY, before, reseedable } = selection;
  const isAfterCursor = (position: Position) => !before || compare(position, [before.created_at, before.id]) > 0;

  const chosen: ArchiveEntry[] = [];
  for (const note of notes) {
    const [, lastCreatedAt, lastId] = note;
    if (!isAfterCursor([lastCreatedAt, lastId])) continue;
    for (const entry of await open(note)) {
      if (entry[0] < since || !isAfterCursor(entry) || (reseedable && entry[2])) continue;
      chosen.push(entry);
      if (chosen.length === limit) return chosen;
    }
    if (lastCreatedAt < since) break;
  }
  return chosen;
}

/** An event can only stand in one page: the first that reaches as far back, or else the last one. */
function groupByPage(notes: PageNotes, added: Entries): ReadonlyMap<PageNote | null, Entries> {
  const groups = new Map<PageNote | null, ArchiveEntry[]>();
  for (const entry of added) {
    const note = notes.find(([, createdAt, id]) => compare(entry, [createdAt, id]) <= 0) ?? notes.at(-1) ?? null;
    const group = groups.get(note);
    if (group) group.push(entry);
    else groups.set(note, [entry]);
  }
  return groups;
}

/** Gives the held entries themselves when there is nothing new. An event that is quiet once stays so. */
function mergeEntries(held: Entries, added: Entries): Entries {
  const entries = new Map(held.map((entry) => [entry[1], entry]));
  let isChanged = false;
  for (const entry of added) {
    const known = entries.get(entry[1]);
    if (known && (known[2] || !entry[2])) continue;
    entries.set(entry[1], entry);
    isChanged = true;
  }
  return isChanged ? [...entries.values()].sort(compare) : held;
}

function cut(entries: Entries): readonly Entries[] {
  const parts: Entries[] = [];
  let rest = entries;
  while (rest.length > MOST_ENTRIES) {
    parts.push(rest.slice(0, CUT_AFTER));
    rest = rest.slice(CUT_AFTER);
  }
  return [...parts, rest];
}

const compare = ([createdAt, id]: Position, [otherCreatedAt, otherId]: Position): number =>
  compareNewestFirst({ created_at: createdAt, id }, { created_at: otherCreatedAt, id: otherId });
