import * as Y from 'yjs';
import { putInOrder } from './writes-in-order.ts';

/*
 * Where several members wrote to one entry without knowing of each other, the library compares each write with all later ones. A member with a
 * program of her own could have every device do so for hours with a single change. Which value stands in the end can be told without looking
 * at the rest: of all writes that build on the same one, that with the highest id counts, and what builds on that. So a write that is far
 * behind is only judged at first, and all of them get their places together at the end of the change. The document is then the very same as
 * the library would have made it: none of them may go, for others may build on it, and count once her edits are taken back.
 */

/** So many later writes are compared one by one, as the library does. Honest members are seldom further behind. */
const MOST_COMPARED = 32;

/** Consecutive writes under one client id, of those on which the present value builds. `end` is the first clock after them. */
type Run = { readonly client: number; readonly clock: number; end: number };

type Line = { readonly runs: Run[]; readonly byClient: Map<number, number[]> };

/** The lines to the present values of maps' entries, as long as a change is being applied. */
type Lines = Map<Y.AbstractType<unknown>, Map<string, Line>>;

const LINES = Symbol('lines');

const { getMissing, integrate } = Y.Item.prototype;

/** The library splits joined writes for each one that builds on the middle of them, and copies a long list for that. */
Y.Item.prototype.getMissing = function (transaction, store) {
  const { id, length, origin } = this;
  // the device has all of it already, whatever it builds on here
  if (id.clock + length <= Y.getState(store, id.client)) return null;
  const base = origin && origin.clock < Y.getState(store, origin.client) ? Y.getItem(store, origin) : null;
  if (!(base instanceof Y.Item) || base.parentSub === null || endsWith(base, origin))
    return getMissing.call(this, transaction, store);
  this.origin = base.lastId;
  const missing = getMissing.call(this, transaction, store);
  this.origin = origin;
  return missing;
};

Y.Item.prototype.integrate = function (transaction, offset) {
  const { store } = transaction.doc;
  if (offset > 0) leaveOutKnown(this, offset, store);
  const { parentSub: key } = this;
  const parent = this.parent as Y.AbstractType<unknown> | null;
  const latest = (key !== null && parent?._map.get(key)) || null;
  const known =
    latest &&
    parent &&
    linesIn(transaction)
      ?.get(parent)
      ?.get(key as string);
  if (!latest || !(known || !endsWith(this.left, this.origin) || isFarBehind(this, latest))) {
    integrate.call(this, transaction, 0);
    return;
  }
  const line = known ?? lineTo(latest, store);
  if (!known) keepLine(transaction, parent as Y.AbstractType<unknown>, key as string, line);
  const doesCount = goOnWith(line, this);
  this.left = doesCount ? latest : latest.left;
  this.right = doesCount ? null : latest;
  integrate.call(this, transaction, 0);
};

const linesIn = ({ meta }: Y.Transaction): Lines | undefined => meta.get(LINES);

function keepLine(transaction: Y.Transaction, map: Y.AbstractType<unknown>, key: string, line: Line): void {
  const { meta, doc } = transaction;
  let lines = linesIn(transaction);
  if (!lines) {
    const begun: Lines = new Map();
    meta.set(LINES, begun);
    doc.once('beforeObserverCalls', () => putInOrder(begun, doc.store));
    lines = begun;
  }
  lines.set(map, (lines.get(map) ?? new Map<string, Line>()).set(key, line));
}

const endsWith = (item: Y.Item | null, id: Y.ID | null): boolean => item?.lastId.clock === id?.clock;

function isFarBehind({ left }: Y.Item, latest: Y.Item): boolean {
  let each: Y.Item | null = latest;
  for (let count = 0; count < MOST_COMPARED && each && each !== left; count++) each = each.left;
  return each !== left;
}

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
