import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import { changeOf, times, type Write, watchTransactions, writeOf } from '../document/writes-fixture.ts';
import { createIntake } from './intake.ts';

const id = Y.createID;
const [BEN, MALLORY, NOBODY] = [7, 3, 9];

function boardOf(changes: readonly Uint8Array[], doc = new Y.Doc()): Y.Doc {
  const intake = createIntake(doc);
  for (const each of changes) intake.take(each);
  return doc;
}

test.each<[string, readonly Write[]]>([
  ['which builds on what he writes next', [writeOf(MALLORY, 0, id(BEN, 1))]],
  ['which builds on what never comes', [writeOf(MALLORY, 0, id(NOBODY, 0)), writeOf(MALLORY, 1, id(MALLORY, 0))]],
])(
  'newcomers get what Ben wrote over a member’s words, also when she has sent another form of them, %s',
  (_on, form) => {
    const last = form.at(-1) as Write;
    const changes = [form, [writeOf(BEN, 0), writeOf(BEN, 1, id(MALLORY, last.clock))], [writeOf(MALLORY, 0)]];
    expect(Y.getState(boardOf(changes.map(changeOf)).store, BEN)).toBe(2);
  },
);

test('what waits for others’ changes keeps no device busy with each further one', () => {
  const early = changeOf(times(20_000, (index) => writeOf(100 + index, 0, id(MALLORY, index))));
  const small = times(1000, (index) => changeOf([writeOf(MALLORY, index)]));
  expect(Y.getState(boardOf([early, ...small]).store, 1099)).toBe(1);
});

test('what waits for changes far ahead keeps no device busy with large ones before these', () => {
  const count = 250_000;
  const early = changeOf(times(count, (index) => writeOf(100 + index, 0, id(MALLORY, 1e12 + index))));
  const large = changeOf(times(count, (index) => writeOf(MALLORY, index * count, null, count)));
  expect(Y.getState(boardOf([early, large]).store, MALLORY)).toBe(count ** 2);
});

test('a change with many removed writes comes in parts, for the library joins those of each transaction slowly', () => {
  const count = 240_000;
  const removed = changeOf(times(count, (index) => writeOf(BEN, 2 * index, null, 2)));
  const transactions = watchTransactions();
  expect(Y.getState(boardOf([removed]).store, BEN)).toBe(2 * count);
  expect(Math.max(...transactions.map(({ brought }) => brought))).toBeLessThan(count / 2);
});

test.each(seeds())('all that can be on the board is there, in whatever order changes come (%i)', (seed) => {
  const random = seededRandom(seed);
  const below = (count: number) => Math.floor(random() * count);
  const write = (client: number, clock: number) =>
    writeOf(client, clock, random() < 0.5 ? id(1 + below(5), below(8)) : null, 1 + below(3));
  const changes = times(12, () => {
    const [client, start] = [1 + below(5), below(8)];
    let clock = start;
    return changeOf(
      times(1 + below(3), () => {
        const made = write(client, clock);
        clock += made.length;
        return made;
      }),
    );
  });
  const doc = boardOf(changes);
  const before = Y.encodeStateVector(doc);
  // once more, as at the next start
  expect(Y.encodeStateVector(boardOf(changes, doc))).toEqual(before);
});

test.each(seeds())(
  'in whatever order changes come, the board is the same, also when the program ends meanwhile (%i)',
  (seed) => {
    const random = seededRandom(seed);
    const below = (count: number) => Math.floor(random() * count);
    const clocks = new Map<number, number>();
    const made: Write[] = [];
    for (let step = 0; step < 60; step++) {
      const client = 1 + below(5);
      const [clock, length] = [clocks.get(client) ?? 0, 1 + below(3)];
      const on = random() < 0.7 ? made[below(made.length)] : undefined;
      made.push(writeOf(client, clock, on ? id(on.client, on.clock + below(on.length)) : null, length));
      clocks.set(client, clock + length);
    }
    const changes = made.map((write) => changeOf([write]));
    const board = boardOf(changes);
    const mixed = changes.map((change) => ({ change, at: random() })).sort((a, b) => a.at - b.at);
    const [early, late] = [mixed.slice(0, 30), mixed.slice(30)].map((part) => part.map(({ change }) => change));
    const before = new Y.Doc();
    const intake = createIntake(before);
    for (const each of early ?? []) intake.take(each);
    const kept = [Y.encodeStateAsUpdate(before), intake.waiting()].filter((update) => update !== null);
    const after = boardOf([...kept, ...(late ?? [])]);
    expect(Y.encodeStateVector(after)).toEqual(Y.encodeStateVector(board));
    expect(after.getMap('meta').toJSON()).toEqual(board.getMap('meta').toJSON());
  },
);
