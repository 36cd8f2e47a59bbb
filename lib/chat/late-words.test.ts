/*
 * Checks which messages still count under a key that the room has left, and how a device repeats
 * its own message when it used the old key too long. Most tests send under the first key with
 * `say`, then give a log the next key through `rekey` or open one with `past`, and compare the
 * texts it shows. The outcome depends on the message's date against `leftAt`, on membership, and
 * on what the archive already had. Arguments of `pass` are milliseconds, while dates and `leftAt`
 * are seconds.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds, pause } from '../flow/clock.ts';
import { KINDS } from '../room/kinds.ts';
import type { ConversationLogOptions } from './conversation-log.ts';
import {
  clockAhead,
  createRoom,
  createWriter,
  epoch,
  keysOf,
  type LogRoom,
  openLog,
  texts,
} from './conversation-log-fixture.ts';
import { CONTROL_CHANNEL } from './logo-image.ts';

const next = keysOf(9);

/** Ann and Bob belong to the room. Mallory had its first key, and her program never learns of another. */
function createPeople(room: LogRoom) {
  const [ann, bob, mallory] = ['Ann', 'Bob', 'Mallory'].map((name, number) =>
    createWriter(room.clock, number + 2, name),
  ) as [Writer, Writer, Writer];
  const members = [ann, bob].map(({ credential }) => credential.pubkey);
  const isMember = (participant: string) => members.includes(participant);
  /** Sends a message under the first key, dated this many seconds from now. */
  async function say(writer: Writer, text: string, seconds = 0, options: Partial<ConversationLogOptions> = {}) {
    // The shifted clock dates the message, but the relay gets it now, so its date and its arrival
    // can differ. The program closes afterwards, so that it takes no part in what follows.
    const program = openLog(room, { writer, clock: clockAhead(room.clock, seconds), ...options });
    await program.send(text);
    program.close();
    await room.clock.pass(5);
  }
  return { ann, bob, mallory, isMember, say };
}
type Writer = ReturnType<typeof createWriter>;

test.each([
  { how: 'before the device heard of the new key', hearsFirst: false },
  { how: 'after it', hearsFirst: true },
])('under a key that the room has left, later messages are refused: they came $how', async (late) => {
  const room = createRoom();
  const { bob, mallory, isMember, say } = createPeople(room);
  const log = openLog(room, { isMember });
  await room.clock.pass(600_000);
  // The key was left at -400. A message from that very second counts for anyone, while Mallory's
  // at -399 is refused. A member has 300 seconds more: -100 is the last second accepted, and -99
  // is too late.
  const past = [{ ...epoch, leftAt: nowSeconds(room.clock) - 400 }];
  if (late.hearsFirst) log.rekey(next, past);
  await say(mallory, 'Before', -400);
  await say(mallory, 'After', -399);
  await say(mallory, 'Now');
  await say(bob, 'On its way', -100);
  await say(bob, 'Too late', -99);
  // In this case all five messages arrived while the first key was current, so `rekey` has to
  // judge messages that the log has already received.
  if (!late.hearsFirst) log.rekey(next, past);
  await room.clock.pass(1000);
  expect(texts(log)).toEqual(['Before', 'On its way']);

  // a member who was away, and had to ask for the key, finds the same
  const back = openLog(room, { epoch: next, past, isMember });
  await room.clock.pass(1000);
  expect(texts(back)).toEqual(['Before', 'On its way']);
});

test('under a key that lost to another, only messages of members are accepted, whatever their time', async () => {
  const room = createRoom();
  const { bob, mallory, isMember, say } = createPeople(room);
  const log = openLog(room, { isMember });
  await room.clock.pass(600_000);
  await say(mallory, 'Early', -500);
  await say(bob, 'Late');
  // Both results are the reverse of those for a key that was simply left: the refused message is
  // from 100 seconds before the change, the accepted one from 400 seconds after it, beyond the 300
  // that members have.
  log.rekey(next, [{ ...epoch, leftAt: nowSeconds(room.clock) - 400, lost: true }]);
  await room.clock.pass(1000);
  expect(texts(log)).toEqual(['Late']);
});

test.each([
  { first: 'archive', slow: 0 },
  { first: 'relays', slow: 4000 },
])('messages that a member sent before their removal stay: the $first come first', async ({ slow }) => {
  const room = createRoom();
  const { bob, isMember, say } = createPeople(room);
  const archive = createMemoryArchive();
  // This log writes the first message into the archive. The second is sent after it has closed, so
  // only relays have that one.
  const before = openLog(room, { isMember, archive });
  await say(bob, 'I was here');
  before.close();
  const keys = { epoch: next, past: [{ ...epoch, leftAt: nowSeconds(room.clock) }] };
  // it is impossible to tell when this was written
  await say(bob, 'So was I, says he', -1);

  // With a delay of 4000 milliseconds, relays deliver both messages before the archive can show
  // that one of them was there earlier. The first must still appear in the end.
  const read: typeof archive.read = async (wanted) => {
    await pause(room.clock, slow);
    return archive.read(wanted);
  };
  const log = openLog(room, { ...keys, archive: { ...archive, read }, isRemoved: () => true });
  await room.clock.pass(10_000);
  expect(texts(log)).toEqual(['I was here']);
});

test('a message that a device sent before it got the new key is repeated once under it, and is the same message', async () => {
  const room = createRoom();
  const { ann, bob, isMember } = createPeople(room);
  const archive = createMemoryArchive();
  const [anns, bobs] = [openLog(room, { writer: ann, isMember }), openLog(room, { writer: bob, isMember, archive })];
  await bobs.send('In time');
  await room.clock.pass(60_000);
  const past = [{ ...epoch, leftAt: nowSeconds(room.clock) - 10 }];
  anns.rekey(next, past);
  // The key was left 10 seconds before this pause, so Bob's next message is 410 seconds late.
  // Ann's log refuses it until his device repeats it.
  await room.clock.pass(400_000);
  await bobs.send('The door code is 4711');
  const [, said] = bobs.messages();
  await room.clock.pass(5);
  expect(texts(anns)).toEqual(['In time']);

  bobs.rekey(next, past);
  expect(texts(bobs)).toEqual(['In time', 'The door code is 4711']);
  await room.clock.pass(10_000);
  // The repetition keeps the id and the time of the first sending, and Bob's own log shows the
  // text only once.
  const again = { id: said?.id, sentAtMs: said?.sentAtMs, text: 'The door code is 4711' };
  expect(anns.messages()).toMatchObject([{ text: 'In time' }, again]);
  // a reader who will never have the old key
  const newcomer = openLog(room, { epoch: next });
  // The newcomer does not get the first message: it was sent 50 seconds before the key was left,
  // so it still counts and is not repeated.
  await room.clock.pass(5);
  expect(newcomer.messages()).toMatchObject([again]);

  // neither the next visit nor a watch from the list of rooms repeats it again
  bobs.close();
  const count = room.relay.events.length;
  const visits = [
    openLog(room, { writer: bob, isMember, archive, epoch: next, past }),
    openLog(room, { writer: bob, isMember, archive, epoch: next, past, transport: offline(room) }),
  ];
  await room.clock.pass(60_000);
  for (const visit of visits) expect(texts(visit)).toEqual(['In time', 'The door code is 4711']);
  expect(room.relay.events).toHaveLength(count);
});

/**
 * Replaces only `subscribe`, which delivers nothing. A log on it has to learn from its archive
 * that the message was already repeated.
 */
const offline = ({ relay }: LogRoom) => ({ ...relay.connect(), subscribe: () => () => {} });

test('a failed repetition is tried again, also on the next visit, but never by a log that only reads', async () => {
  const room = createRoom();
  const { bob, isMember, say } = createPeople(room);
  await room.clock.pass(600_000);
  await say(bob, 'Nobody heard');
  const keys = { epoch: next, past: [{ ...epoch, leftAt: nowSeconds(room.clock) - 400 }], isMember };
  // Counts chat events only, because logs may publish other kinds as well.
  const count = () => room.relay.events.filter(({ kind }) => kind === KINDS.CHAT).length;
  openLog(room, { ...keys, writer: bob, silent: true });
  await room.clock.pass(60_000);
  expect(count()).toBe(1);

  // The function is asked again later, so the open log can start sending once this changes. Until
  // then Bob sees his message, but nothing goes out.
  let canSend = false;
  const bobs = openLog(room, { ...keys, writer: bob, canSend: () => canSend });
  await room.clock.pass(20_000);
  expect([texts(bobs), count()]).toEqual([['Nobody heard'], 1]);
  canSend = true;
  room.relay.refuse = () => ({ error: new Error('no relay answered in time') });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await room.clock.pass(40_000);
  // The warning shows that a repetition was tried. The count alone would also be 1 if nothing had
  // been attempted.
  expect([warn.mock.calls.length > 0, count()]).toEqual([true, 1]);
  warn.mockRestore();
  room.relay.refuse = () => null;
  await room.clock.pass(100_000);
  // One is the first sending and one the repetition. The silent log has been open all the time and
  // added none.
  expect(count()).toBe(2);
  const anns = openLog(room, keys);
  await room.clock.pass(5);
  expect(texts(anns)).toEqual(['Nobody heard']);
});

test('on the control channel, messages under an old key are accepted only from members', async () => {
  const room = createRoom();
  const { bob, mallory, isMember, say } = createPeople(room);
  const control = { channel: CONTROL_CHANNEL };
  let removed = '';
  const log = openLog(room, { ...control, isMember, isRemoved: (participant) => participant === removed });
  await say(mallory, 'Mallory’s', 0, control);
  await say(bob, 'Bob’s', 0, control);
  expect(texts(log)).toEqual(['Mallory’s', 'Bob’s']);
  // The key is left only after both messages, so in an ordinary conversation Mallory's would stay,
  // as in the first test.
  log.rekey(next, [{ ...epoch, leftAt: nowSeconds(room.clock) }]);
  await room.clock.pass(5);
  expect(texts(log)).toEqual(['Bob’s']);
  removed = bob.credential.pubkey;
  // A removed member's message does not count even when it names the log's own stream.
  expect(log.counts({ participant: removed, sentAt: nowSeconds(room.clock), stream: log.stream })).toBe(false);
});

test('a long conversation keeps messages under keys that are no longer remembered', async () => {
  const room = createRoom();
  const { ann, mallory, isMember, say } = createPeople(room);
  const log = openLog(room, { writer: ann, isMember });
  await log.send('Long ago');
  await room.clock.pass(5);
  await say(mallory, 'Yes');
  const publishes = room.relay.events.length;
  log.rekey(next, [{ ...epoch, leftAt: nowSeconds(room.clock) }]);
  // This list no longer has the first key. Its messages must stay all the same, and Ann's device
  // must not send hers again.
  log.rekey(keysOf(10), [{ ...next, leftAt: nowSeconds(room.clock) }]);
  await room.clock.pass(60_000);
  expect([texts(log), room.relay.events.length]).toEqual([['Long ago', 'Yes'], publishes]);
});
