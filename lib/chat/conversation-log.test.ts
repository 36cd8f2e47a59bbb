import { expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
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
import { sealChatMessage } from './envelope.ts';
import { ConversationClosedError, CredentialExpiredError } from './errors.ts';
import type { ChatMessage } from './message.ts';

test('two people write, correct and retract, and a later reader finds the same', async () => {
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

test('an own message stands in the log as soon as it is sent, marked until a relay returns it', async () => {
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

test('a message counts as sheltered only where all relays of its conversation are of the reader’s circle', async () => {
  const room = createRoom();
  const [box, other] = ['wss://box.example/', 'wss://relay.example/'].map((url) => ({ url, read: true, write: true }));
  const open = (relays: readonly object[], options = {}) =>
    openLog(room, { transport: Object.assign(room.relay.connect(), { describe: () => relays }), ...options });
  const archive = createMemoryArchive();
  const logs = [
    open([{ ...box, circle: true }]),
    open([{ ...box, circle: true }, other ?? {}]),
    open([other ?? {}], { archive }),
  ];
  await openLog(room, { writer: createWriter(room.clock, 2, 'Ann') }).send('Hello');
  await room.clock.pass(5);
  expect(logs.map((log) => log.messages()[0]?.lane)).toEqual(['sheltered', 'public', 'public']);

  // a conversation that has moved to the box since: its old messages still lie elsewhere
  room.relay.forget();
  const moved = open([{ ...box, circle: true }], { archive });
  await room.clock.pass(5);
  expect(moved.messages()).toMatchObject([{ text: 'Hello', lane: undefined }]);
});

test('a member cannot hide a message by copying its id', async () => {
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

  // relays send the newest first, so the copy comes before the original
  const late = openLog(room);
  await clock.pass(5);
  expect(texts(late)).toEqual(['Hello', 'Never mind']);
});

test('listeners are called once for a burst of messages', async () => {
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

test('a device sends no more messages a minute than others accept', async () => {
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

test('messages from before a restart count for the pace, sent or not', async () => {
  const room = createRoom();
  const device = { writer: createWriter(room.clock, 2, 'Ann'), archive: createMemoryArchive() };
  const before = openLog(room, device);
  for (let count = 0; count < 20; count++) await before.send(`${count}`);
  const waiting = Array.from({ length: 10 }, (_, count) => before.prepare(`waiting ${count}`).message);
  before.close();

  const after = openLog(room, device);
  for (const message of waiting) after.countWaiting(message);
  await expect(after.send('one too many')).rejects.toThrow('You have sent 30 messages within a minute.');
});

test('a message goes out although neither the archive nor a relay answers', async () => {
  const room = createRoom();
  const archive = { ...createMemoryArchive(), read: () => new Promise<never>(() => {}) };
  const transport = { ...room.relay.connect(), subscribe: () => () => {} };
  const log = openLog(room, { writer: createWriter(room.clock, 2, 'Ann'), archive, transport });
  let isSent = false;
  void log.send('Hello').then(() => {
    isSent = true;
  });
  await room.clock.pass(10_000);
  expect(isSent).toBe(true);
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
  await expect(moved.prepare('after').publish()).rejects.toThrow(ConversationClosedError);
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

test('after a change of the key everybody can read earlier messages, but no new ones of removed members', async () => {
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

  // of many keys the latest are used, and none that was left more than a month ago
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

test.each([
  ['under the key that they had', epoch, false],
  ['under the new key, also when they have looked before they got it', keysOf(9), true],
])('a member who comes back after a month finds what was said %s', async (_which, saidUnder, hasLooked) => {
  const room = createRoom();
  const { clock } = room;
  const leftAt = nowSeconds(clock) + 1;
  await openLog(room, { writer: createWriter(clock, 2, 'Ann'), epoch: saidUnder }).send('Hello');
  await clock.pass(31 * DAY * 1000);
  const reader = openLog(room);
  if (hasLooked) await reader.loadOlder();
  reader.rekey(keysOf(9), [{ ...epoch, leftAt }]);
  if (reader.hasOlder) await reader.loadOlder();
  expect(texts(reader)).toEqual(['Hello']);
});

test('a member who comes back after a month, and learns of two new keys one by one, finds what was said under the key that they had', async () => {
  const room = createRoom();
  const { clock } = room;
  const leftAt = nowSeconds(clock) + 1;
  await openLog(room, { writer: createWriter(clock, 2, 'Ann') }).send('Hello');
  await clock.pass(31 * DAY * 1000);
  const reader = openLog(room);
  reader.rekey(keysOf(8), [{ ...epoch, leftAt }]);
  reader.rekey(keysOf(9), [
    { ...keysOf(8), leftAt: leftAt + 1 },
    { ...epoch, leftAt },
  ]);
  await reader.loadOlder();
  expect(texts(reader)).toEqual(['Hello']);
});

test('an expired credential is renewed once for a message', async () => {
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

test('messages of blocked people are hidden, also when the list of blocked people cannot be read', async () => {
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

test('messages of blocked people are confirmed just when those of others would be', async () => {
  const room = createRoom();
  const ann = openLog(room, { isBlocked: () => true });
  const heard = vi.fn();
  ann.hidden.onChange(heard);
  const clock = clockAhead(room.clock, 600);
  const bob = openLog(room, { clock, writer: createWriter(room.clock, 3, 'Bob') });
  await bob.send('Hello');
  await room.clock.pass(200_000);
  expect([heard.mock.calls.length, ann.hidden.list]).toEqual([0, []]);
  await room.clock.pass(400_000);
  expect([heard.mock.calls.length, ann.hidden.list.map(({ text }) => text), texts(ann)]).toEqual([1, ['Hello'], []]);
});

test('a log that closes while older messages are awaited sends relays no further request', async () => {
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

test('kept messages stand in the log before any relay answers, and without one', async () => {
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

test('a credential is checked when its message comes from others, but not when it comes from this device’s archive', async () => {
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
  // every other message is checked again
  const other = openLog(createRoom(), { archive, roomId: 'f'.repeat(64) });
  await clock.pass(5);
  expect(texts(other)).toEqual([]);
});
