import { expect, test } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds } from '../flow/clock.ts';
import { signEvent } from '../nostr/event.ts';
import {
  clockAhead,
  createRoom,
  createWriter,
  DAY,
  epoch,
  keysOf,
  openLog,
  texts,
} from './conversation-log-fixture.ts';
import { buildConversation } from './conversation-view.ts';

const HOUR_MS = 3_600_000;

test.each([
  { ahead: 600, readableAfter: 300 },
  { ahead: 7200, readableAfter: 6900 },
])(
  'a message from a clock $ahead s ahead is shown when its time has come, without opening the room again',
  async (of) => {
    const room = createRoom();
    const log = openLog(room);
    const bob = createWriter(room.clock, 3, 'Bob');
    await openLog(room, { writer: bob, clock: clockAhead(room.clock, of.ahead) }).send('Hello');
    await room.clock.pass(of.readableAfter * 1000 - 1);
    expect(texts(log)).toEqual([]);
    await room.clock.pass(1);
    expect(texts(log)).toEqual(['Hello']);
  },
);

test('a message waits for its own time, whatever its envelope says', async () => {
  const room = createRoom();
  const { relay, clock } = room;
  const log = openLog(room);
  const bob = createWriter(clock, 3, 'Bob');
  const { event } = openLog(room, { writer: bob, clock: clockAhead(clock, 600) }).prepare('Hello');
  await relay.connect().publish(signEvent({ ...event, created_at: nowSeconds(clock) }, bob.deviceSk));
  await clock.pass(299_000);
  expect(texts(log)).toEqual([]);
  await clock.pass(1000);
  expect(texts(log)).toEqual(['Hello']);
});

test('when its time has come, a message is checked with the keys of that time', async () => {
  const room = createRoom();
  const log = openLog(room);
  const ahead = { clock: clockAhead(room.clock, 3600) };
  const [mallory, bob] = [createWriter(room.clock, 3, 'Mallory'), createWriter(room.clock, 4, 'Bob')];
  await openLog(room, { ...ahead, writer: mallory }).send('From the last second before');
  await room.clock.pass(1000);
  log.rekey(keysOf(9), [{ ...epoch, leftAt: nowSeconds(room.clock) }]);
  await openLog(room, { ...ahead, writer: bob, epoch: keysOf(9) }).send('Under the new key');
  await room.clock.pass(2 * HOUR_MS);
  expect(texts(log)).toEqual(['Under the new key']);
});

test('at most a hundred messages wait, none from more than a day ahead, and the others are read again in their time', async () => {
  const room = createRoom();
  const { clock } = room;
  const [open, closed] = [openLog(room), openLog(room)];
  let ahead = 25 * 3600;
  const wrongClock = { ...clock, nowMs: () => clock.nowMs() + ahead * 1000 };
  const bob = openLog(room, { writer: createWriter(clock, 2, 'Bob'), clock: wrongClock });
  await bob.send('From the day after tomorrow');
  for (let number = 1; number <= 101; number++) {
    ahead = 600 + number * 10;
    await bob.send(`${number}`);
  }
  await clock.pass(5);
  closed.close();
  await clock.pass((600 + 1000) * 1000 - 300_000);
  expect([texts(open).length, texts(open).at(-1)]).toEqual([100, '100']);
  await clock.pass(26 * HOUR_MS);
  expect([texts(open).length, texts(open).at(-1), texts(closed)]).toEqual([102, 'From the day after tomorrow', []]);
});

test.each([{ behind: 3600 }, { behind: 20 * 365 * DAY }])(
  'once a clock that was $behind s behind is right, everything is there, also what was read before',
  async ({ behind }) => {
    const room = createRoom();
    const { clock } = room;
    const archive = createMemoryArchive();
    const bob = openLog(room, { writer: createWriter(clock, 3, 'Bob') });
    const lines = Array.from({ length: 130 }, (_, index) => `Line ${index}`);
    for (const line of lines.slice(0, 120)) {
      await bob.send(line);
      await clock.pass(5000);
    }
    const before = openLog(room, { archive });
    await clock.pass(5000);
    before.close();

    clock.setBack(behind * 1000);
    const log = openLog(room, { archive });
    await clock.pass(60_000);
    expect(texts(log)).toEqual([]);
    clock.setBack(-behind * 1000);
    for (const line of lines.slice(120)) {
      await bob.send(line);
      await clock.pass(5000);
    }
    await clock.pass(90_000);
    expect(texts(log)).toEqual(lines);
  },
);

test('a correction and a retraction come after their message, from any of the sender’s devices', async () => {
  const room = createRoom();
  const { clock } = room;
  const laptopClock = clockAhead(clock, 120);
  const writer = createWriter(clock, 2, 'Ann');
  const [laptop, phone] = [openLog(room, { writer, clock: laptopClock }), openLog(room, { writer })];
  await laptop.send('The code is 4711');
  await clock.pass(5);
  const { id: replaces = '' } = phone.messages()[0] ?? {};
  await laptop.send('The code is 4712', { replaces });
  await clock.pass(5);
  // without a connection, two corrections wait together
  const corrections = ['The code is 4713', 'The code is 4714'].map((text) => phone.prepare(text, { replaces }));
  for (const correction of corrections) await correction.publish();
  await clock.pass(5);
  const [entry] = buildConversation(laptop.messages()).stream;
  expect(entry?.shown.text).toBe('The code is 4714');

  await phone.send('Deleted', { retracts: replaces });
  await clock.pass(5);
  expect(texts(laptop)).toEqual([...[1, 2, 3, 4].map((last) => `The code is 471${last}`), 'Deleted']);
});

test('the last correction also counts between clocks that differ much, and is shown at once where it was written', async () => {
  const room = createRoom();
  const { clock } = room;
  const writer = createWriter(clock, 2, 'Ann');
  const [phone, laptop] = [openLog(room, { writer, clock: clockAhead(clock, 600) }), openLog(room, { writer })];
  const bob = openLog(room);
  const shown = () => [phone, laptop, bob].map((log) => buildConversation(log.messages()).stream[0]?.shown.text);
  await phone.send('The code is 4711');
  await clock.pass(301_000);
  const { id: replaces = '' } = laptop.messages()[0] ?? {};
  await phone.send('The code is 4712', { replaces });
  await clock.pass(5);
  await laptop.send('The code is 4713', { replaces });
  await clock.pass(5);
  expect(shown()).toEqual(['The code is 4713', 'The code is 4713', 'The code is 4711']);
  await clock.pass(HOUR_MS);
  expect(shown()).toEqual(['The code is 4713', 'The code is 4713', 'The code is 4713']);
});

test('a delayed message finds its place among many later ones', async () => {
  const room = createRoom();
  const ann = openLog(room, { writer: createWriter(room.clock, 2, 'Ann') });
  const lines = Array.from({ length: 35 }, (_, index) => `Line ${index}`);
  const late = [16, 17, 18].map((index) => lines[index]);
  const held: (() => Promise<void>)[] = [];
  for (const line of lines) {
    const message = ann.prepare(line);
    if (late.includes(line)) held.push(message.publish);
    else await message.publish();
    await room.clock.pass(3500);
  }
  const bob = openLog(room);
  await room.clock.pass(5);
  expect(texts(bob)).toHaveLength(32);
  for (const publish of held) await publish();
  await room.clock.pass(5);
  expect(texts(bob)).toEqual(lines);
});
