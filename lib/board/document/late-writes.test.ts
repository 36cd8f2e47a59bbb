import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { changeOf, times, type Write, writeOf } from './writes-fixture.ts';

const waysOfItems = () => ({ getMissing: Y.Item.prototype.getMissing, integrate: Y.Item.prototype.integrate });
const asTheLibrary = waysOfItems();
await import('./late-writes.ts');
const asHere = waysOfItems();
const { writesAfter } = await import('./writes-after.ts');

function apply(doc: Y.Doc, update: Uint8Array, ways = asHere): void {
  Object.assign(Y.Item.prototype, ways);
  Y.applyUpdate(doc, update);
  Object.assign(Y.Item.prototype, asHere);
}

/** Compared byte by byte, as large updates take long to compare otherwise. */
const expectSame = (a: Y.Doc, b: Y.Doc) =>
  expect(Buffer.compare(Y.encodeStateAsUpdate(a), Y.encodeStateAsUpdate(b))).toBe(0);

const id = Y.createID;

const MANY = 40_000;
const chain = times(MANY, (clock) => writeOf(7, clock, clock ? id(7, clock - 1) : null));
/** A write under each of many ids. `originOf` gives on what it builds. */
const underManyIds = (first: number, originOf: (index: number) => Y.ID | null) =>
  times(MANY, (index) => writeOf(first + index, 0, originOf(index)));

test.each<[string, readonly Write[]]>([
  ['ever further back', [...chain, ...chain.map(({ clock }) => writeOf(8, clock, id(7, MANY - 1 - clock)))]],
  ['beside each other', underManyIds(100, () => null)],
  [
    'between removed ones',
    [writeOf(MANY * 2, 0, null, MANY), ...underManyIds(MANY * 1.5, (index) => id(MANY * 2, (index * 7919) % MANY))],
  ],
])('a change whose writes to one entry belong %s keeps no device busy, nor does its next start', (_where, writes) => {
  const [doc, again] = [new Y.Doc(), new Y.Doc()];
  apply(doc, changeOf(writes));
  apply(again, Y.encodeStateAsUpdate(doc));
  expectSame(again, doc);
  expect(doc.store.pendingStructs).toBeNull();
});

test('a member who writes late again and again, where much was written before, keeps no device busy', () => {
  const doc = new Y.Doc();
  // under two ids in turn, for the library joins the writes of each
  const before = times(MANY, (index) =>
    writeOf(7 + (index % 2), index >> 1, index ? id(8 - (index % 2), (index - 1) >> 1) : null),
  );
  apply(doc, changeOf(before));
  for (let clock = 0; clock < MANY; clock++) apply(doc, changeOf([writeOf(5, clock)]));
  expect(Y.getState(doc.store, 5)).toBe(MANY);
});

/** Two writes to the name, and 9:1, which went with the map in which it stood. */
function earlierChanges(): readonly Uint8Array[] {
  const doc = Object.assign(new Y.Doc(), { clientID: 9 });
  const meta = doc.getMap('meta');
  meta.set('list', new Y.Map([['a', 'x']]));
  const first = Y.encodeStateAsUpdate(doc);
  doc.clientID = 10;
  meta.set('list', null);
  return [first, Y.encodeStateAsUpdate(doc), changeOf([writeOf(1, 0), writeOf(1, 1, id(1, 0))])];
}

test.each<[string, readonly Write[]]>([
  ['goes on behind removed ones', [writeOf(9, 1, null, 5), writeOf(9, 6, id(9, 5))]],
  [
    'builds on removed and on unknown ones',
    [writeOf(1, 0, id(3, 0)), writeOf(1, 1, id(9, 1)), writeOf(3, 0, id(1, 7)), writeOf(5, 0, id(1, 7))],
  ],
])('a change that brings known writes again, and %s, keeps no device from reading on', (_how, writes) => {
  const changes = [...earlierChanges(), changeOf(writes), changeOf([writeOf(1, 2, id(1, 1))])];
  const [oneByOne, together] = [new Y.Doc(), new Y.Doc()];
  for (const change of changes) apply(oneByOne, change);
  together.transact(() => {
    for (const change of changes) apply(together, change);
  });
  expect([oneByOne, together].map((doc) => doc.getMap('meta').get('name'))).toEqual(['1:2', '1:2']);
});

const clocksOf = ({ id, length }: Y.Item, from: number) =>
  times(id.clock + length - from, (index) => `${id.client}:${from + index}`);

function clocksAfter(doc: Y.Doc, id: Y.ID): readonly string[] {
  const after = [...writesAfter(doc, id)];
  return after.flatMap((next) => clocksOf(Y.getItem(doc.store, next) as Y.Item, next.clock)).sort();
}

function clocksAfterByTheLibrary(doc: Y.Doc, id: Y.ID): readonly string[] {
  const item = Y.getItem(doc.store, id) as Y.Item;
  const clocks = clocksOf(item, id.clock + 1);
  for (let next = item.right; next; next = next.right) clocks.push(...clocksOf(next, next.id.clock));
  return clocks.sort();
}

/** The board as devices have it that compare all writes with each other, once they have got everything. */
function loadedByTheLibrary(doc: Y.Doc): Y.Doc {
  const loaded = new Y.Doc();
  apply(loaded, Y.encodeStateAsUpdate(doc), asTheLibrary);
  return loaded;
}

test.each(seeds())('a board is the very same as on devices that compare all writes with each other (%i)', (seed) => {
  const random = seededRandom(seed);
  const below = (count: number) => Math.floor(random() * count);
  const clocks = new Map<number, number>();
  const made: Write[] = [];
  /** Some devices write on what is there, others on something much older, or on nothing. */
  const write = (): Write => {
    const client = 1 + below(8);
    const clock = clocks.get(client) ?? 0;
    const length = random() < 0.2 ? 2 + below(20) : 1;
    clocks.set(client, clock + length);
    const on = random() < 0.6 ? made.at(-1) : random() < 0.1 ? undefined : made[below(made.length)];
    made.push(writeOf(client, clock, on ? id(on.client, on.clock + below(on.length)) : null, length));
    return made.at(-1) as Write;
  };
  const [old, now, oldLater, nowLater] = times(4, () => new Y.Doc()) as [Y.Doc, Y.Doc, Y.Doc, Y.Doc];
  for (let round = 0; round < 12; round++) {
    for (const change of times(1 + below(4), () => changeOf(times(1 + below(60), write)))) {
      apply(old, change, asTheLibrary);
      apply(now, change);
    }
    const { client, clock } = made[below(made.length)] as Write;
    expect(clocksAfter(now, id(client, clock))).toEqual(clocksAfterByTheLibrary(old, id(client, clock)));
    if (random() < 0.5) continue;
    apply(oldLater, Y.encodeStateAsUpdate(now), asTheLibrary);
    apply(nowLater, Y.encodeStateAsUpdate(old));
    for (const doc of [now, oldLater, nowLater]) {
      expect(doc.getMap('meta').get('name')).toBe(old.getMap('meta').get('name'));
      expectSame(loadedByTheLibrary(doc), loadedByTheLibrary(old));
    }
  }
});
