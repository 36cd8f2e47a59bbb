import * as Y from 'yjs';

/*
 * Where several members wrote to one entry without knowing of each other, the library gives all writes an order, and compares each with all
 * later ones for that. A member with a program of her own could have every device do so for hours with a single change. But only the last one
 * is ever shown: of all writes that build on the same one, that with the highest id counts, and what builds on that. So a write is compared
 * only with those on which the present value builds. One that comes too late to count lies anywhere before that value. None may go, for others
 * may build on it, and count once her edits are taken back (`writes-after.ts`).
 *
 * This stands on how the library works inside. Before another version of it is taken, run
 * `HISTORIES=5000 npx vitest run --project node lib/board/document/late-writes.test.ts`, which compares both.
 */

/** Consecutive writes under one client id, of those on which the present value builds. `end` is the first clock after them. */
type Run = { readonly client: number; readonly clock: number; end: number };

export type Line = { readonly runs: Run[]; readonly byClient: Map<number, number[]> };

/** The lines to the present values of those entries to which a write has come late. */
const lines = new WeakMap<Y.AbstractType<unknown>, Map<string, Line>>();

const { getMissing, integrate } = Y.Item.prototype;

/** The library splits joined writes for each one that builds on the middle of them, and copies a long list for that. */
Y.Item.prototype.getMissing = function (transaction, store) {
  const { id, length, origin } = this;
  // the device has all of it already, whatever it builds on here
  if (id.clock + length <= Y.getState(store, id.client)) return null;
  const base = origin && origin.clock < Y.getState(store, origin.client) ? Y.getItem(store, origin) : null;
  if (base instanceof Y.Item && base.parentSub !== null) this.origin = base.lastId;
  const missing = getMissing.call(this, transaction, store);
  this.origin = origin;
  return missing;
};

Y.Item.prototype.integrate = function (transaction, offset) {
  const { store } = transaction.doc;
  if (offset > 0) leaveOutKnown(this, offset, store);
  const { parentSub: key } = this;
  const map = this.parent as Y.AbstractType<unknown> | null;
  const latest = map && key !== null && map._map.get(key);
  if (latest) {
    const doesCount = replaces(this, latest, store);
    this.left = doesCount ? latest : latest.left;
    this.right = doesCount ? null : latest;
  }
  integrate.call(this, transaction, 0);
};

function replaces(write: Y.Item, latest: Y.Item, store: Y.Doc['store']): boolean {
  const map = write.parent as Y.AbstractType<unknown>;
  const key = write.parentSub as string;
  let line = lines.get(map)?.get(key);
  if (!line) {
    if (isSame(write.origin, latest.lastId)) return true;
    // most members who write at the same time have seen the same value before
    if (isSame(write.origin, latest.origin)) return write.id.client > latest.id.client;
    line = lineTo(latest.lastId, store);
    lines.set(map, (lines.get(map) ?? new Map<string, Line>()).set(key, line));
  }
  return goOnWith(line, write);
}

const isSame = (a: Y.ID | null, b: Y.ID | null) => a?.client === b?.client && a?.clock === b?.clock;

/** The device has the first part of it already. The rest lies in the same place. */
function leaveOutKnown(item: Y.Item, offset: number, store: Y.Doc['store']): void {
  const { client, clock } = item.id;
  item.id = Y.createID(client, clock + offset);
  item.origin = Y.createID(client, clock + offset - 1);
  item.content = item.content.splice(offset);
  item.length -= offset;
  item.left = Y.getItem(store, item.origin);
  // without a parent, the library takes it for a removed one, as that first part is
  item.parent = null;
  if (item.left instanceof Y.Item) ({ parent: item.parent, parentSub: item.parentSub } = item.left);
}

export function lineTo(last: Y.ID, store: Y.Doc['store']): Line {
  const runs: Run[] = [];
  for (let at: Y.ID | null = last; at; ) {
    const { id, origin }: Y.Item = Y.getItem(store, at) as Y.Item;
    runs.push({ client: id.client, clock: id.clock, end: at.clock + 1 });
    at = origin;
  }
  const line: Line = { runs: [], byClient: new Map() };
  for (const run of runs.reverse()) add(line, run);
  return line;
}

function add({ runs, byClient }: Line, run: Run): void {
  const before = runs.at(-1);
  if (before?.client === run.client && before.end === run.clock) {
    before.end = run.end;
    return;
  }
  const own = byClient.get(run.client) ?? [];
  byClient.set(run.client, own);
  own.push(runs.length);
  runs.push(run);
}

/** Puts the write at the end of the line if it counts. */
function goOnWith(line: Line, { id, length, origin }: Y.Item): boolean {
  const { runs, byClient } = line;
  const at = origin ? findRun(line, origin) : -1;
  if (at === null || !isAbove(line, at, { id, origin })) return false;
  while (runs.length > at + 1) byClient.get((runs.pop() as Run).client)?.pop();
  const from = runs[at];
  if (from && origin) from.end = origin.clock + 1;
  add(line, { client: id.client, clock: id.clock, end: id.clock + length });
  return true;
}

/** Whether a write that builds on the run at that place counts rather than what follows there. */
export function isAbove({ runs }: Line, at: number, { id, origin }: Pick<Y.Item, 'id' | 'origin'>): boolean {
  const from = runs[at];
  const isInside = from && origin && origin.clock + 1 < from.end;
  const next = isInside ? { client: from.client, clock: origin.clock + 1 } : runs[at + 1];
  // of two by one client id, the first
  return !next || next.client < id.client || (next.client === id.client && next.clock > id.clock);
}

/** The place of the run that has it, or null when the line leaves it out. */
export function findRun({ runs, byClient }: Line, { client, clock }: Y.ID): number | null {
  const own = byClient.get(client) ?? [];
  let [low, high] = [0, own.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((runs[own[middle] as number] as Run).clock <= clock) low = middle + 1;
    else high = middle;
  }
  const found = own[low - 1];
  return found !== undefined && clock < (runs[found] as Run).end ? found : null;
}
