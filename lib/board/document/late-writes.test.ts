import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';

const { integrate: asTheLibrary } = Y.Item.prototype;
await import('./late-writes.ts');
const { integrate: withoutLateWrites } = Y.Item.prototype;

type Write = { readonly client: number; readonly clock: number; readonly origin: Y.ID | null; readonly value: unknown };

/** A change with any writes to one entry. A member's own program can send it. */
function changeOf(writes: readonly Write[], key = 'name'): Uint8Array {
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
    for (const { clock, origin, value } of own) {
      const content = value instanceof Y.Map ? new Y.ContentType(value as never) : new Y.ContentAny([value]);
      new Y.Item(Y.createID(client, clock), null, origin, null, null, 'meta' as never, key, content).write(items, 0);
    }
    for (const number of [own.length, client, own[0]?.clock ?? 0]) writeVarUint(update, number);
    writeUint8Array(update, toUint8Array(items.restEncoder));
  }
  writeVarUint(update, 0);
  return toUint8Array(update);
}

function apply(doc: Y.Doc, update: Uint8Array, integrate = withoutLateWrites): void {
  Y.Item.prototype.integrate = integrate;
  Y.applyUpdate(doc, update);
  Y.Item.prototype.integrate = withoutLateWrites;
}

const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index));

test('one change of a member keeps no device busy, wherever on an entry its writes belong', () => {
  const doc = new Y.Doc();
  const chain = times(30_000, (clock) => ({
    client: 7,
    clock,
    origin: clock ? Y.createID(7, clock - 1) : null,
    value: clock,
  }));
  const backwards = chain.map(({ clock }) => ({
    client: 8,
    clock,
    origin: Y.createID(7, chain.length - 1 - clock),
    value: 'late',
  }));
  const underManyIds = times(30_000, (index) => ({ client: 100 + index, clock: 0, origin: null, value: index }));
  for (const writes of [chain, backwards, ...times(100, (part) => underManyIds.slice(part * 300, part * 300 + 300))]) {
    apply(doc, changeOf(writes));
  }
  expect(doc.getMap('meta').get('name')).toBe(29_999);
});

test.each(seeds())('the value that stands in the end is the same as on devices with an older program (%i)', (seed) => {
  const random = seededRandom(seed);
  const below = (count: number) => Math.floor(random() * count);
  const clocks = new Map<number, number>();
  const made: Write[] = [];
  /** Some devices write on what is there, others on something much older, or on nothing. */
  const write = (): Write => {
    const client = 1 + below(6);
    const clock = clocks.get(client) ?? 0;
    clocks.set(client, clock + 1);
    const on = random() < 0.6 ? made.at(-1) : random() < 0.1 ? undefined : made[below(made.length)];
    const each = { client, clock, origin: on ? Y.createID(on.client, on.clock) : null, value: made.length };
    made.push(each);
    return each;
  };
  const [old, now, oldFromNow, nowFromOld] = times(4, () => new Y.Doc()) as [Y.Doc, Y.Doc, Y.Doc, Y.Doc];
  for (let round = 0; round < 12; round++) {
    const changes = times(1 + below(4), () => changeOf(times(1 + below(60), write)));
    for (const change of changes) apply(old, change, asTheLibrary);
    for (const change of changes.toSorted(() => random() - 0.5)) apply(now, change);
    if (random() < 0.5) apply(oldFromNow, Y.encodeStateAsUpdate(now, Y.encodeStateVector(oldFromNow)), asTheLibrary);
    if (random() < 0.5) apply(nowFromOld, Y.encodeStateAsUpdate(old, Y.encodeStateVector(nowFromOld)));
  }
  apply(oldFromNow, Y.encodeStateAsUpdate(now, Y.encodeStateVector(oldFromNow)), asTheLibrary);
  apply(nowFromOld, Y.encodeStateAsUpdate(old, Y.encodeStateVector(nowFromOld)));
  const values = [now, oldFromNow, nowFromOld].map((doc) => doc.getMap('meta').get('name'));
  expect(values).toEqual(values.map(() => old.getMap('meta').get('name')));
  for (const doc of [old, now, oldFromNow, nowFromOld]) expect(doc.store.pendingStructs).toBeNull();
});
