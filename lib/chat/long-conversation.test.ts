import { expect, test, vi } from 'vitest';
import { createBadLine } from '../../testing/bad-line.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import {
  createRoom,
  createWriter,
  DAY,
  epoch,
  keysOf,
  type LogRoom,
  openLog,
  texts,
} from './conversation-log-fixture.ts';
import { sealChatMessage } from './envelope.ts';

// hundreds of messages, each signed and checked
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

/** Several people who write in turn, because one person may not send so many messages at once. */
function createCrowd(room: LogRoom) {
  const people = Array.from({ length: 40 }, (_, index) => createWriter(room.clock, index + 2, `${index}`));
  const log = openLog(room, { writer: people[0] });
  const template = log.prepare('template').message;
  log.close();
  return (number: number, sentAt: number, stream: ScopeKey = epoch) => {
    const { credential, deviceSk } = people[number % people.length] as (typeof people)[number];
    const sender = { participant: credential.pubkey, device: publicKeyOf(deviceSk), credential };
    const message = { ...template, ...sender, id: `${number}`, text: `${number}`, sentAt, sentAtMs: undefined };
    return sealChatMessage(message, { stream, deviceSk });
  };
}
const upTo = (count: number) => Array.from({ length: count }, (_, number) => `${number}`);

test('older messages come page by page, also from before the month and the limit of the log', async () => {
  const room = createRoom();
  const { clock, relay } = room;
  const say = createCrowd(room);
  const publish = (number: number, sentAt: number) => relay.connect().publish(say(number, sentAt));
  const start = nowSeconds(clock);
  // 40 old ones, then 520 of this month, of which a log holds 500
  for (let number = 0; number < 40; number++) await publish(number, start + number * 10);
  const recent = start + 40 * DAY;
  for (let number = 40; number < 560; number++) await publish(number, recent + number);
  await clock.pass(41 * DAY * 1000);

  const log = openLog(room);
  await clock.pass(5);
  expect([log.messages().length, texts(log)[0], log.hasOlder]).toEqual([500, '60', true]);
  const [first, second] = await Promise.all([log.loadOlder(30), log.loadOlder(30)]);
  expect([first, second]).toEqual([29, 29]);
  while (log.hasOlder) await log.loadOlder(30);
  expect(texts(log)).toEqual(upTo(560));
});

test('a search reads what this device keeps and then what relays have, and takes none of it into the log', async () => {
  const room = createRoom();
  const { clock, relay } = room;
  const say = createCrowd(room);
  const start = nowSeconds(clock);
  const archive = createMemoryArchive();
  for (let number = 0; number < 1700; number++) {
    // many in the same second, and the first thousand on relays alone
    const event = say(number, start + Math.floor(number / 7) * 100);
    if (number >= 1000) archive.keep(event);
    if (number < 1000) await relay.connect().publish(event);
  }
  await clock.pass(20 * DAY * 1000);
  const log = openLog(room, { archive });
  await clock.pass(5000);
  const held = texts(log);
  const found = new Set<string>();
  const kept: boolean[] = [];
  for (let until: number | null | undefined; until !== null; ) {
    const page = await log.readPast(until);
    for (const { text } of page.messages) found.add(text);
    kept.push(page.isKept);
    until = page.next;
  }
  const older = upTo(1700).filter((text) => !held.includes(text));
  expect(older.filter((text) => !found.has(text))).toEqual([]);
  expect([kept.indexOf(false) > 0, kept.at(-1), texts(log)]).toEqual([true, false, held]);
});

test('scrolling up shows each message once and in order, whatever arrives meanwhile', async () => {
  const room = createRoom();
  const say = createCrowd(room);
  const start = nowSeconds(room.clock);
  const archive = createMemoryArchive();
  for (let number = 0; number < 700; number++) archive.keep(say(number, start + number));
  await room.clock.pass(1_000_000);

  const log = openLog(room, { archive });
  await room.clock.pass(5);
  expect(texts(log)).toEqual(upTo(700).slice(200));
  for (let number = 700; number < 1000; number++) await room.relay.connect().publish(say(number, start + number));
  await room.clock.pass(5);
  expect(texts(log)).toEqual(upTo(1000).slice(500));
  while (log.hasOlder) await log.loadOlder();
  expect(texts(log)).toEqual(upTo(1000));
});

test('scrolling up shows earlier messages of removed members, though relays sent them again', async () => {
  const room = createRoom();
  const say = createCrowd(room);
  const start = nowSeconds(room.clock);
  const archive = createMemoryArchive();
  for (let number = 0; number < 540; number++) {
    const event = say(number, start + number, number < 40 ? epoch : keysOf(9));
    archive.keep(event);
    await room.relay.connect().publish(event);
  }
  await room.clock.pass(1_000_000);
  const past = [{ ...epoch, leftAt: start + 39 }];
  const log = openLog(room, { archive, epoch: keysOf(9), past, isRemoved: () => true });
  await room.clock.pass(5000);
  expect(texts(log)).toEqual(upTo(540).slice(40));
  while (log.hasOlder) await log.loadOlder();
  expect(texts(log)).toEqual(upTo(540));
});

test('messages that relays do not send at first are requested when there is time', async () => {
  const room = createRoom();
  const say = createCrowd(room);
  const start = nowSeconds(room.clock);
  const archive = createMemoryArchive();
  for (let number = 0; number < 900; number++) {
    const event = say(number, start + number);
    // 700 came while this device was away, and it has also missed some from before
    if (number < 100 || (number >= 150 && number < 200)) archive.keep(event);
    await room.relay.connect().publish(event);
  }
  await room.clock.pass(2_000_000);
  const log = openLog(room, { archive });
  await room.clock.pass(5);
  expect(texts(log)).toEqual(upTo(900).slice(400));
  await room.clock.pass(5000);
  expect(archive.kept.size).toBe(900);

  while (log.hasOlder) await log.loadOlder();
  expect(texts(log)).toEqual(upTo(900));
});

test('after a night without a connection, all messages from that time are kept', async () => {
  const room = createRoom();
  const say = createCrowd(room);
  const line = createBadLine(room.relay.connect(), room.clock, () => 0.5);
  const archive = createMemoryArchive();
  const log = openLog(room, { transport: line, archive });
  await room.relay.connect().publish(say(0, nowSeconds(room.clock)));
  await room.clock.pass(5000);
  expect(texts(log)).toEqual(['0']);

  line.cut();
  const night = nowSeconds(room.clock);
  for (let number = 1; number < 601; number++) await room.relay.connect().publish(say(number, night + number));
  await room.clock.pass(3_600_000);
  line.mend();
  await room.clock.pass(20_000);
  expect(archive.kept.size).toBe(601);
});

test('a search finds what was said while the device was away for longer than a log goes back', async () => {
  const room = createRoom();
  const { clock } = room;
  const archive = createMemoryArchive();
  const ben = openLog(room, { writer: createWriter(clock, 3, 'Ben') });
  const first = openLog(room, { archive });
  for (const [text, days] of [
    ['before', 10],
    ['while away', 40],
    ['now', 0],
  ] as const) {
    await ben.send(text);
    await clock.pass(5000);
    first.close();
    await clock.pass(days * DAY * 1000);
  }
  const log = openLog(room, { archive });
  await clock.pass(60_000);
  expect(texts(log)).toEqual(['now']);
  const found: string[] = [];
  for (let until: number | null | undefined; until !== null; ) {
    const page = await log.readPast(until);
    found.push(...page.messages.map(({ text }) => text));
    until = page.next;
  }
  expect(found).toContain('while away');
});

test('a search hears when a relay is away that may have more', async () => {
  const room = createRoom();
  const line = room.relay.connect();
  let isAway = true;
  const transport: typeof line = {
    ...line,
    subscribe: (filters, onEvent, onStoredEnd, terms) =>
      line.subscribe(filters, onEvent, (wholeSince) => onStoredEnd?.(wholeSince, !isAway), terms),
  };
  const log = openLog(room, { transport });
  await room.clock.pass(5000);
  expect(await log.readPast()).toMatchObject({ messages: [], mayLackSome: true, next: null });
  isAway = false;
  expect(await log.readPast()).toMatchObject({ mayLackSome: false, next: null });
});

test('a search ends with the page in which relays gave all that they have', async () => {
  const room = createRoom();
  const log = openLog(room, { writer: createWriter(room.clock, 2, 'Ann') });
  await log.send('Hello');
  await room.clock.pass(5000);
  expect(await log.readPast()).toMatchObject({ messages: [{ text: 'Hello' }], next: null });
});
