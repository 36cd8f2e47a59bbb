import { expect, test, vi } from 'vitest';
import { createBadLine } from '../../testing/bad-line.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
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
import { buildConversation } from './conversation-view.ts';
import { sealChatMessage } from './envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from './errors.ts';
import type { ChatMessage } from './message.ts';

test('two people write, correct and take back, and whoever comes later finds the same', async () => {
  const room = createRoom();
  const ann = openLog(room, { writer: createWriter(room.clock, 2, 'Ann') });
  const bob = openLog(room, { writer: createWriter(room.clock, 3, 'Bob') });

  await ann.send('Hello');
  await room.clock.pass(5);
  const [hello] = bob.messages() as [ChatMessage];
  await bob.send('Hello Ann', { replyTo: hello });
  await room.clock.pass(5);
  await ann.send('Hello, all', { replaces: hello.id });
  await room.clock.pass(5);
  await bob.send('Reacted', {
    reaction: { messageId: hello.id, participant: hello.participant, emoji: '👍', active: true, revision: 1 },
  });
  await room.clock.pass(5);

  const carol = openLog(room);
  await room.clock.pass(5);
  for (const log of [ann, bob, carol]) expect(texts(log)).toEqual(['Hello', 'Hello Ann', 'Hello, all', 'Reacted']);
  const [first] = buildConversation(carol.messages()).stream;
  expect(first).toMatchObject({ edited: true, shown: { text: 'Hello, all', name: 'Ann' } });
  expect(first?.replies.map(({ shown }) => shown.name)).toEqual(['Bob']);
});

test('an own message stands in the log as soon as it is out, marked until a relay gives it back', async () => {
  const room = createRoom();
  const silent = { ...room.relay.connect(), subscribe: () => () => {} };
  const writer = createWriter(room.clock, 2, 'Ann');
  const deaf = openLog(room, { writer, transport: silent });
  await deaf.send('Hello');
  expect(deaf.messages()).toMatchObject([{ text: 'Hello', lane: undefined }]);

  const ann = openLog(room, { writer });
  await room.clock.pass(5);
  expect(ann.messages()).toMatchObject([{ text: 'Hello', lane: 'public' }]);
});

test('nobody hides a message by copying its id', async () => {
  const room = createRoom();
  const { clock, relay } = room;
  const [ann, eve] = [createWriter(clock, 2, 'Ann'), createWriter(clock, 3, 'Eve')];
  const log = openLog(room, { writer: ann });
  await log.send('Hello');
  const [original] = log.messages() as [ChatMessage];
  await clock.pass(2000);
  const copy = {
    ...original,
    participant: eve.credential.pubkey,
    device: publicKeyOf(eve.deviceSk),
    credential: eve.credential,
    text: 'Never mind',
    sentAt: nowSeconds(clock),
  };
  await relay.connect().publish(sealChatMessage(copy, { stream: epoch, deviceSk: eve.deviceSk }));

  // relays give the newest first, so the copy comes before the original
  const late = openLog(room);
  await clock.pass(5);
  expect(texts(late)).toEqual(['Hello', 'Never mind']);
});

test('a burst of messages is told once', async () => {
  const room = createRoom();
  const ann = openLog(room, { writer: createWriter(room.clock, 2, 'Ann') });
  for (const text of ['one', 'two', 'three']) {
    await ann.send(text);
    await room.clock.pass(1);
  }
  const bob = openLog(room);
  const heard = vi.fn();
  bob.onChange(heard);
  await room.clock.pass(5);
  expect(heard).toHaveBeenCalledOnce();
  expect(heard).toHaveBeenCalledWith(bob.messages());
  expect(bob.messages()).toBe(bob.messages());
});

test('a device says no more in a minute than others take in', async () => {
  const room = createRoom();
  const ann = openLog(room, { writer: createWriter(room.clock, 2, 'Ann') });
  const unsent = ann.prepare('0');
  for (let count = 1; count < 30; count++) {
    await room.clock.pass(1000);
    await ann.send(`${count}`);
  }
  expect(() => ann.prepare('one too many')).toThrow('You have sent 30 messages within a minute.');
  await unsent.publish();
  await room.clock.pass(32_000);
  await ann.send('later');

  const bob = openLog(room);
  await room.clock.pass(5);
  expect(bob.messages()).toHaveLength(31);
});

test('nothing is sent under an old key or after the end, and no failed message stands in the log', async () => {
  const room = createRoom();
  const writer = createWriter(room.clock, 2, 'Ann');
  let canSend = true;
  const moved = openLog(room, { writer, canSend: () => canSend });
  const closed = openLog(room, { writer });
  const [before, atEnd] = [moved.prepare('before'), closed.prepare('at the end')];
  canSend = false;
  closed.close();
  closed.close();
  await expect(before.publish()).rejects.toThrow(ConversationClosedError);
  await expect(atEnd.publish()).rejects.toThrow(
    'This conversation has closed or changed its key. Copy your message into the current conversation to send it.',
  );
  expect(() => moved.prepare('after')).toThrow(ConversationClosedError);
  expect(() => closed.prepare('after')).toThrow('this conversation has closed');
  expect(() => openLog(room).prepare('a reader')).toThrow('this log only reads');
  expect(room.relay.events).toEqual([]);

  const refused = openLog(room, { writer });
  const message = refused.prepare('again');
  room.relay.refuse = () => ({ error: new Error('no relay could be reached in time') });
  await expect(message.publish()).rejects.toThrow('no relay could be reached in time');
  expect(refused.messages()).toEqual([]);
  room.relay.refuse = () => null;
  await message.publish();
  expect(texts(refused)).toEqual(['again']);
});

test('after a change of the key everybody reads what was said before it, but nothing new of the removed', async () => {
  const room = createRoom();
  const { clock } = room;
  const [ann, bob] = [createWriter(clock, 2, 'Ann'), createWriter(clock, 3, 'Bob')];
  const isRemoved = (participant: string) => participant === bob.credential.pubkey;
  const anns = openLog(room, { writer: ann, isRemoved });
  const bobs = openLog(room, { writer: bob });
  await anns.send('Before');
  await clock.pass(5);
  await bobs.send('Hello');
  await clock.pass(5);
  const prepared = anns.prepare('Too late');
  anns.rekey(keysOf(9), [{ ...epoch, leftAt: nowSeconds(clock) }]);
  await clock.pass(1000);
  await expect(prepared.publish()).rejects.toThrow(ConversationClosedError);
  await bobs.send('I am still here');
  await clock.pass(5);
  await anns.send('After');
  await clock.pass(5);
  expect(texts(anns)).toEqual(['Before', 'Hello', 'After']);
  expect(texts(bobs)).toEqual(['Before', 'Hello', 'I am still here']);

  // of many keys the latest count, and none that was left more than a month ago
  const leftAt = nowSeconds(clock);
  const others = Array.from({ length: 15 }, (_, index) => ({ ...keysOf(index + 20), leftAt: leftAt + 1 }));
  const readers = [
    openLog(room, { epoch: keysOf(9), past: [...others, { ...epoch, leftAt }] }),
    openLog(room, { epoch: keysOf(9), past: [...others, { ...keysOf(50), leftAt: leftAt + 1 }, { ...epoch, leftAt }] }),
    openLog(room, { epoch: keysOf(9), past: [{ ...epoch, leftAt: leftAt - 31 * DAY }] }),
  ];
  await clock.pass(5);
  expect(readers.map((reader) => texts(reader).includes('Before'))).toEqual([true, false, false]);
  for (const reader of readers) expect(texts(reader)).toContain('After');
});

test('a pass that ran out is renewed once for a message', async () => {
  const room = createRoom();
  const writer = createWriter(room.clock, 2, 'Ann', 60);
  const renewCredential = vi.fn(async () => createWriter(room.clock, 2, 'Ann').credential);
  const log = openLog(room, { writer: { ...writer, renewCredential } });
  await room.clock.pass(60_000);
  expect(() => log.prepare('late')).toThrow(CredentialExpiredError);
  await log.send('late');
  await log.send('later');
  expect(renewCredential).toHaveBeenCalledOnce();
  expect(() => log.setCredential(createWriter(room.clock, 3, 'Eve').credential)).toThrow(
    'renewed credential names a different participant',
  );
});

test('blocked people are out of sight, and a failing list blocks', async () => {
  const room = createRoom();
  const bobWriter = createWriter(room.clock, 3, 'Bob');
  let isBlocked = (_participant: string) => false;
  const ann = openLog(room, { isBlocked: (participant) => isBlocked(participant) });
  await openLog(room, { writer: bobWriter }).send('Hello');
  await room.clock.pass(5);
  expect(texts(ann)).toEqual(['Hello']);
  isBlocked = (participant) => participant === bobWriter.credential.pubkey;
  ann.refreshPolicy();
  expect(texts(ann)).toEqual([]);
  isBlocked = () => {
    throw new Error('unreadable');
  };
  ann.refreshPolicy();
  expect(texts(ann)).toEqual([]);
});

/** People who have said a lot: each line in turn by another of them, since nobody may write so quickly. */
function createCrowd(room: LogRoom) {
  const people = Array.from({ length: 40 }, (_, index) => createWriter(room.clock, index + 2, `${index}`));
  const template = openLog(room, { writer: people[0] }).prepare('template').message;
  return (number: number, sentAt: number) => {
    const { credential, deviceSk } = people[number % people.length] as (typeof people)[number];
    const sender = { participant: credential.pubkey, device: publicKeyOf(deviceSk), credential };
    const message = { ...template, ...sender, id: `${number}`, text: `${number}`, sentAt, sentAtMs: undefined };
    return sealChatMessage(message, { stream: epoch, deviceSk });
  };
}
const upTo = (count: number) => Array.from({ length: count }, (_, number) => `${number}`);

test('older messages come page by page, from beyond the month and beyond what the log holds', async () => {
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

test('whoever leaves while older messages are awaited asks the relays for nothing more', async () => {
  const room = createRoom();
  const subscribe = vi.fn(() => () => {});
  const log = openLog(room, { transport: { ...room.relay.connect(), subscribe } });
  const older = log.loadOlder();
  await room.clock.pass(5);
  log.close();
  await room.clock.pass(5);
  expect(subscribe).toHaveBeenCalledOnce();
  await expect(older).resolves.toBe(0);
});

test('what was kept stands there before any relay answers, and without one', async () => {
  const room = createRoom();
  const archive = createMemoryArchive();
  const writer = createWriter(room.clock, 2, 'Ann');
  const first = openLog(room, { archive, writer });
  await openLog(room, { writer: createWriter(room.clock, 3, 'Bob') }).send('Hello');
  await room.clock.pass(5);
  await first.send('Hello Bob');
  first.close();

  const away = { ...room.relay.connect(), subscribe: () => () => {}, connected: false };
  const offline = openLog(room, { archive, transport: away });
  await room.clock.pass(5);
  expect(texts(offline)).toEqual(['Hello', 'Hello Bob']);
  expect([...archive.kept.values()].some(({ quiet }) => quiet)).toBe(false);

  const policy = { tier: 'open', members: [writer.credential.pubkey], quiet: true } as const;
  const quiet = createMemoryArchive();
  await openLog(createRoom(), { archive: quiet, writer, policy }).send('Only here');
  await room.clock.pass(5);
  expect([...quiet.kept.values()]).toMatchObject([{ quiet: true }]);
});

test('a pass is checked when its message comes from others, and not again when this device had kept it', async () => {
  const room = createRoom();
  const { clock, relay } = room;
  const ann = createWriter(clock, 2, 'Ann');
  const { credential, deviceSk } = ann;
  const forged = { ...credential, sig: '0'.repeat(128) };
  const said = { participant: credential.pubkey, device: publicKeyOf(deviceSk), credential: forged, name: 'Ann' };
  const message = { ...said, id: 'a'.repeat(32), text: 'Read before', sentAt: nowSeconds(clock) };
  const event = sealChatMessage(message, { stream: epoch, deviceSk });
  await relay.connect().publish(event);
  const archive = createMemoryArchive();
  const stranger = openLog(room, { archive });
  await clock.pass(5);
  expect([texts(stranger), archive.kept.size]).toEqual([[], 0]);

  archive.keep(event);
  const reader = openLog(createRoom(), { archive });
  await clock.pass(5);
  expect(texts(reader)).toEqual(['Read before']);
  // everything else is judged anew
  const other = openLog(createRoom(), { archive, roomId: 'f'.repeat(64) });
  await clock.pass(5);
  expect(texts(other)).toEqual([]);
});

test('scrolling up shows each message once and in order, whatever came in meanwhile', async () => {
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

test('what relays do not give by themselves is fetched when there is time', async () => {
  const room = createRoom();
  const say = createCrowd(room);
  const start = nowSeconds(room.clock);
  const archive = createMemoryArchive();
  for (let number = 0; number < 900; number++) {
    const event = say(number, start + number);
    // 700 came while this device was away; of the time before it has missed some as well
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

test('after a night without a connection, all that was said meanwhile is kept', async () => {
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
