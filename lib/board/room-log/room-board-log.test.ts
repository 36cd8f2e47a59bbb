import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { createLateLine } from '../../../testing/late-line.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { signEvent, tagValue } from '../../nostr/event.ts';
import { KINDS } from '../../room/kinds.ts';
import { authoritySk, createWorld, type World } from '../../session/session-fixture.ts';
import { createKeptRecords, createWriter } from './room-log-fixture.ts';

const DAY = 24 * 60 * 60 * 1000;
/** Until a device that notices the gap has sent the missing edits. */
const SETTLED = 10_000;

let world: World;

beforeEach(() => {
  world = createWorld();
});
afterEach(() => void vi.restoreAllMocks());

/** Ann keeps the room. */
const createAnn = () => createWriter(world, 'Ann', { room: { authoritySk } });

type Writer = ReturnType<typeof createWriter>;

async function open(...people: readonly Writer[]): Promise<void> {
  for (const person of people) {
    await person.comes();
    await person.looks();
  }
  await world.clock.pass(SETTLED);
}

test('members get each other’s edits within a second, and a newcomer gets the whole board', async () => {
  const [ann, ben, clara] = [createAnn(), createWriter(world, 'Ben'), createWriter(world, 'Clara')];
  await open(ann, ben);
  expect(world.relay.events.filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
  await ann.writes('Tea');
  await ben.writes('Cake');
  await world.clock.pass(1000);
  expect([ann.cards(), ben.cards()]).toEqual([
    ['Cake', 'Tea'],
    ['Cake', 'Tea'],
  ]);
  await open(clara);
  expect(clara.cards()).toEqual(['Cake', 'Tea']);
  expect(clara.status()).toEqual({ ready: true, pending: false, isKept: true, error: null });
});

test('members can write on a board without relays, and their edits go out a week later', async () => {
  const [ann, ben] = [createAnn(), createWriter(world, 'Ben')];
  await open(ann, ben);
  await ann.writes('Tea');
  await world.clock.pass(SETTLED);
  world.relay.refuse = () => ({ error: new Error('no relay could be reached') });
  await ben.writes('Cake');
  await world.clock.pass(1000);
  expect(ben.status()).toMatchObject({ pending: true, error: 'no relay could be reached' });
  await ben.ends();
  await ann.ends();
  await world.clock.sleep(7 * DAY);
  await open(ben);
  expect(ben.cards()).toEqual(['Cake', 'Tea']);
  world.relay.refuse = () => null;
  await world.clock.pass(120_000);
  await ben.ends();
  await open(ann);
  expect(ann.cards()).toEqual(['Cake', 'Tea']);
});

test('a change that the disk did not take is not called kept', async () => {
  const records = createKeptRecords();
  const { write } = records;
  const ben = createWriter(world, 'Ben', {}, records);
  await open(ben);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  records.write = () => Promise.reject(new Error('The disk is full.'));
  world.relay.refuse = () => ({ error: new Error('no relay could be reached') });
  await ben.writes('Tea');
  await world.clock.pass(1000);
  expect(ben.status()).toMatchObject({ pending: true, isKept: false, error: 'no relay could be reached' });
  records.write = write;
  await world.clock.pass(SETTLED);
  expect(ben.status()).toMatchObject({ pending: true, isKept: true });
});

test('after a removal the board lies under the new key, and no edit of the removed member counts', async () => {
  const line = createLateLine(world.relay.connect());
  const [ann, ben, clara] = [createAnn(), createWriter(world, 'Ben'), createWriter(world, 'Clara')];
  const eve = createWriter(world, 'Eve', { device: { transport: line } });
  await open(ann, ben, eve);
  await eve.writes('Tea');
  await world.clock.pass(SETTLED);
  await ben.ends();
  line.keepBack(({ kind }) => kind === KINDS.ROOM_REKEY);
  await ann.here().rekey({ removed: [eve.pubkey] });
  await eve.writes('Buy my watches');
  await world.clock.pass(SETTLED);
  await ann.writes('Cake');
  await world.clock.pass(SETTLED);
  ann.here().letIn(clara.pubkey);
  await open(ben, clara);
  for (const person of [ann, ben, clara]) expect(person.cards()).toEqual(['Cake', 'Tea']);
});

test('edits that only relays have, under an older key, are found there', async () => {
  const [ann, ben] = [createAnn(), createWriter(world, 'Ben')];
  await open(ann, ben);
  await ben.ends();
  await ann.writes('Tea');
  await world.clock.pass(SETTLED);
  await ann.ends();
  await ann.comes();
  ann.here().letIn(ben.pubkey);
  await ann.here().rekey({ scheduled: true });
  await open(ben);
  expect(ben.cards()).toEqual(['Tea']);
});

test('strangers who send 20,000 events with the channel’s tag keep nothing from anybody', async () => {
  const [ann, ben] = [createAnn(), createWriter(world, 'Ben')];
  await open(ann);
  await ann.writes('Tea');
  await world.clock.pass(SETTLED);
  const tags = [['d', ann.here().dataChannel('board').stream]];
  const stranger = new Uint8Array(32).fill(9);
  const one = signEvent({ kind: KINDS.CHAT, created_at: nowSeconds(world.clock), tags, content: 'junk' }, stranger);
  const junk = Array.from({ length: 20_000 }, (_, index) => ({
    ...one,
    id: index.toString(16).padStart(64, '0'),
    created_at: one.created_at + Math.floor(index / 100),
  }));
  (world.relay.events as typeof junk).push(...junk);
  await open(ben);
  expect(ben.cards()).toEqual(['Tea']);
  await ben.writes('Cake');
  await world.clock.pass(1000);
  expect(ann.cards()).toEqual(['Cake', 'Tea']);
});

test('a newcomer gets the whole board days later, also when a device that lacked most of it has sent its own copy', async () => {
  const [ann, ben, clara] = [createAnn(), createWriter(world, 'Ben'), createWriter(world, 'Clara')];
  await open(ann);
  await ann.writes('Tea');
  await world.clock.sleep(3 * DAY);
  const events = world.relay.events.filter(({ kind }) => kind === KINDS.CHAT);
  // the relay with Ann's cards is down, and Ben writes out what he has
  for (const { id } of events) world.relay.lose(id);
  await ann.ends();
  await open(ben);
  await ben.writes('Cake');
  await world.clock.pass(SETTLED);
  (world.relay.events as typeof events).push(...events);
  await open(ann);
  await world.clock.sleep(2 * DAY);
  await ann.ends();
  await ben.ends();
  await open(clara);
  expect(clara.cards()).toEqual(['Cake', 'Tea']);
});

test('a board larger than the largest change moves to the next key once, and newcomers get all of it', async () => {
  const [ann, clara] = [createAnn(), createWriter(world, 'Clara')];
  const ben = createWriter(world, 'Ben', { device: { random: () => 0.9 } });
  await open(ann, ben);
  const large = new Y.Doc();
  for (let index = 0; index < 20; index++) {
    const before = Y.encodeStateVector(large);
    large.getMap('records').set(`${index}`, new Y.Map([['description', 'A long story. '.repeat(8000)]]));
    ann.log().apply(Y.encodeStateAsUpdate(large, before), {});
  }
  await world.clock.pass(SETTLED);
  for (const { pubkey } of [ben, clara]) ann.here().letIn(pubkey);
  const sent = world.relay.events.length;
  await ann.here().rekey({ scheduled: true });
  // a large board leaves slowly
  await world.clock.pass(600_000);
  expect(ann.status()).toEqual({ ready: true, pending: false, isKept: true, error: null });
  const sizes = world.relay.events.slice(sent).map(({ content }) => content.length);
  expect(sizes.filter((size) => size > 20_000).length).toBeLessThan(110);
  // relays have lost what lay under the older one
  const past = new Set(
    world.relay.events.filter(({ kind }) => kind === KINDS.CHAT).map((event) => tagValue(event, 'd')),
  );
  expect(past.size).toBe(2);
  for (const event of [...world.relay.events]) {
    if (event.kind === KINDS.CHAT && tagValue(event, 'd') === [...past][0]) world.relay.lose(event.id);
  }
  await open(clara);
  const copy = new Y.Doc();
  Y.applyUpdate(copy, clara.log().state());
  const texts = Object.values(copy.getMap('records').toJSON()).map(({ description }) => description.length);
  expect(texts).toEqual(Array(20).fill(112_000));
});

/** Has relays lose what was said under all keys but the present one, or under all. */
function loseBoard(present?: string): void {
  for (const event of [...world.relay.events])
    if (event.kind === KINDS.CHAT && tagValue(event, 'd') !== present) world.relay.lose(event.id);
}

test.each<[string, (ann: Writer, clara: Writer) => Promise<void>]>([
  [
    'Ann’s device, after a restart',
    async (ann) => {
      await ann.ends();
      loseBoard();
      await open(ann);
    },
  ],
  [
    'a newcomer under the room’s next key',
    async (ann, clara) => {
      const dora = createWriter(world, 'Dora');
      for (const { pubkey } of [clara, dora]) ann.here().letIn(pubkey);
      await ann.here().rekey({ scheduled: true });
      await world.clock.pass(SETTLED);
      loseBoard(ann.here().dataChannel('board').stream);
      await ann.ends();
      // she is in the room, but does not open its board
      await ann.comes();
      await open(dora);
    },
  ],
])('words on a card that only Clara has are kept until she comes back, by %s', async (_by, passOn) => {
  const [ann, ben, clara] = [createAnn(), createWriter(world, 'Ben'), createWriter(world, 'Clara')];
  await open(ben, clara);
  await ben.writes('Tea');
  await world.clock.pass(1000);
  await clara.ends();
  loseBoard();
  await ben.describes('Tea', 'green');
  await world.clock.pass(100);
  await ben.ends();
  await open(ann);
  await ann.writes('Cake');
  await world.clock.pass(SETTLED);
  await passOn(ann, clara);
  await open(clara);
  expect(clara.details().toSorted()).toEqual(['Cake / ', 'Tea / green / green']);
});

test('relays that have lost the board get it back', async () => {
  const transport = world.relay.connect();
  const hearing = new Set<() => void>();
  const ann = createWriter(world, 'Ann', {
    room: { authoritySk },
    device: {
      transport: Object.assign(transport, {
        onConnection(listener: () => void) {
          hearing.add(listener);
          return () => hearing.delete(listener);
        },
      }),
    },
  });
  const ben = createWriter(world, 'Ben');
  await open(ann);
  await ann.writes('Tea');
  await world.clock.pass(SETTLED);
  world.relay.forget();
  for (const tell of hearing) tell();
  await world.clock.pass(SETTLED);
  await ann.ends();
  await open(ben);
  expect(ben.cards()).toEqual(['Tea']);
});
