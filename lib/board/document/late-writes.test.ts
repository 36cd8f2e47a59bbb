import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';

const waysOfItems = () => ({ getMissing: Y.Item.prototype.getMissing, integrate: Y.Item.prototype.integrate });
const asTheLibrary = waysOfItems();
await import('./late-writes.ts');
const asHere = waysOfItems();

/** One that is longer than 1 is made of removed writes that the library has joined. */
type Write = { readonly client: number; readonly clock: number; readonly length: number; readonly origin: Y.ID | null };

/** A change with any writes to one entry. A member's own program can send it. */
function changeOf(writes: readonly Write[]): Uint8Array {
  const sections = new Map<number, Write[]>();
  for (const each of writes) {
    const own = sections.get(each.client);
    if (own) own.push(each);
    else sections.set(each.client, [each]);
  }
  const update = createEncoder();
  writeVarUint(update, sections.size);
  for (const [client, own] of sections) {
    const items = new Y.UpdateEncoderV1();
    for (const { clock, length, origin } of own) {
      const content = length > 1 ? new Y.ContentDeleted(length) : new Y.ContentAny([`${client}:${clock}`]);
      new Y.Item(Y.createID(client, clock), null, origin, null, null, 'meta' as never, 'name', content).write(items, 0);
    }
    for (const number of [own.length, client, own[0]?.clock ?? 0]) writeVarUint(update, number);
    writeUint8Array(update, toUint8Array(items.restEncoder));
  }
  writeVarUint(update, 0);
  return toUint8Array(update);
}

function apply(doc: Y.Doc, update: Uint8Array, ways = asHere): void {
  Object.assign(Y.Item.prototype, ways);
  Y.applyUpdate(doc, update);
  Object.assign(Y.Item.prototype, asHere);
}

/** Compared byte by byte, as large updates take long to compare otherwise. */
const expectSame = (a: Y.Doc, b: Y.Doc) =>
  expect(Buffer.compare(Y.encodeStateAsUpdate(a), Y.encodeStateAsUpdate(b))).toBe(0);

const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index));

const MANY = 40_000;
const chain = times(MANY, (clock) => ({
  client: 7,
  clock,
  length: 1,
  origin: clock ? Y.createID(7, clock - 1) : null,
}));
/** A write under each of many ids. `originOf` gives on what it builds. */
const underManyIds = (first: number, originOf: (index: number) => Y.ID | null) =>
  times(MANY, (index) => ({ client: first + index, clock: 0, length: 1, origin: originOf(index) }));

test.each<[string, readonly Write[]]>([
  [
    'ever further back',
    [...chain, ...chain.map((each) => ({ ...each, client: 8, origin: Y.createID(7, MANY - 1 - each.clock) }))],
  ],
  ['beside each other', underManyIds(100, () => null)],
  [
    'between removed ones',
    [
      { client: MANY * 2, clock: 0, length: MANY, origin: null },
      ...underManyIds(MANY * 1.5, (index) => Y.createID(MANY * 2, (index * 7919) % MANY)),
    ],
  ],
])('a change whose writes to one entry belong %s keeps no device busy, nor does its next start', (_where, writes) => {
  const [doc, again] = [new Y.Doc(), new Y.Doc()];
  apply(doc, changeOf(writes));
  apply(again, Y.encodeStateAsUpdate(doc));
  expectSame(again, doc);
  expect(doc.store.pendingStructs).toBeNull();
});

const id = Y.createID;
const writeOf = (client: number, clock: number, origin: Y.ID | null = null, length = 1): Write => ({
  client,
  clock,
  length,
  origin,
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
    const each = { client, clock, length, origin: on ? Y.createID(on.client, on.clock + below(on.length)) : null };
    made.push(each);
    return each;
  };
  const [old, now, oldLater, nowLater] = times(4, () => new Y.Doc()) as [Y.Doc, Y.Doc, Y.Doc, Y.Doc];
  for (let round = 0; round < 12; round++) {
    for (const change of times(1 + below(4), () => changeOf(times(1 + below(60), write)))) {
      apply(old, change, asTheLibrary);
      apply(now, change);
    }
    expectSame(now, old);
    if (random() < 0.5) continue;
    apply(oldLater, Y.encodeStateAsUpdate(now), asTheLibrary);
    apply(nowLater, Y.encodeStateAsUpdate(old));
    expectSame(nowLater, oldLater);
  }
  expect(now.getMap('meta').get('name')).toBe(old.getMap('meta').get('name'));
});
