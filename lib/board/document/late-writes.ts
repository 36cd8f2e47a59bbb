import * as Y from 'yjs';

/*
 * Where several wrote to one entry without knowing of each other, the library compares each write with all later ones. A member with a
 * program of her own could have every device do so for hours with a single change. Only the value that stands in the end is ever shown, and
 * which one that is can be told without looking at the rest: of all that build on the same write, the one with the highest id counts, and
 * what builds on that. So a write that comes too late to count is taken for a removed one.
 */

/** So many later writes are compared one by one, as the library does. Honest members are seldom further behind. */
const MOST_COMPARED = 32;

/** Consecutive writes under one client id, of those on which the present value builds. `end` is the first clock after them. */
type Run = { readonly client: number; readonly clock: number; end: number };

type Line = { readonly runs: Run[]; readonly byClient: Map<number, number[]> };

/** The lines to the present values of entries, as long as a change is being applied. */
type Lines = Map<Y.AbstractType<unknown>, Map<string, Line>>;

const LINES = Symbol('lines');

const { integrate } = Y.Item.prototype;

Y.Item.prototype.integrate = function (transaction, offset) {
  const { parent, parentSub: key } = this;
  const latest = (key !== null && (parent as Y.AbstractType<unknown> | null)?._map.get(key)) || null;
  const lines: Lines | undefined = transaction.meta.get(LINES);
  const known = lines?.get(parent as Y.AbstractType<unknown>)?.get(key as string);
  if (!latest || !(known || isFarBehind(this, latest))) {
    integrate.call(this, transaction, offset);
    return;
  }
  const line = known ?? lineTo(latest, transaction.doc.store);
  if (!known) keepLine(transaction, this, line);
  if (offset > 0) leaveOutKnown(this, offset);
  // without a parent, the library takes it for a removed one
  if (goOnWith(line, this)) this.left = latest;
  else this.parent = null;
  integrate.call(this, transaction, 0);
};

function keepLine({ meta }: Y.Transaction, { parent, parentSub }: Y.Item, line: Line): void {
  const lines: Lines = meta.get(LINES) ?? new Map();
  const type = parent as Y.AbstractType<unknown>;
  meta.set(LINES, lines.set(type, (lines.get(type) ?? new Map<string, Line>()).set(parentSub as string, line)));
}

function isFarBehind({ left }: Y.Item, latest: Y.Item): boolean {
  let each: Y.Item | null = latest;
  for (let count = 0; count < MOST_COMPARED && each && each !== left; count++) each = each.left;
  return each !== left;
}

/** The device has the first part of it already. */
function leaveOutKnown(item: Y.Item, offset: number): void {
  const { client, clock } = item.id;
  item.id = Y.createID(client, clock + offset);
  item.origin = Y.createID(client, clock + offset - 1);
  item.content = item.content.splice(offset);
  item.length -= offset;
}

function lineTo(latest: Y.Item, store: Y.Doc['store']): Line {
  const runs: Run[] = [];
  let end = latest.id.clock + latest.length;
  for (let each: Y.Item | null = latest; each; ) {
    const { client, clock } = each.id;
    runs.push({ client, clock, end });
    const { origin }: Y.Item = each;
    end = (origin?.clock ?? 0) + 1;
    each = origin && (Y.getItem(store, origin) as Y.Item);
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
  if (at === null) return false;
  const from = runs[at];
  const isInside = from !== undefined && origin !== null && origin.clock + 1 < from.end;
  const next = isInside ? from : runs[at + 1];
  if (next && next.client >= id.client) return false;
  while (runs.length > at + 1) byClient.get((runs.pop() as Run).client)?.pop();
  if (from && origin) from.end = origin.clock + 1;
  add(line, { client: id.client, clock: id.clock, end: id.clock + length });
  return true;
}

/** The place of the run that has it, or null when the present value does not build on it. */
function findRun({ runs, byClient }: Line, { client, clock }: Y.ID): number | null {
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
