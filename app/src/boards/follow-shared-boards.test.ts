import { expect, onTestFinished, test } from 'vitest';
import {
  createRoom,
  createWriter,
  epoch,
  keysOf,
  type LogRoom,
  openLog,
  roomId,
} from '../../../lib/chat/conversation-log-fixture.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createLocalSignerFromNsec } from '../../../obrin-login/src/local-signer.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { followSharedBoards } from './follow-shared-boards.ts';
import { type KeptBoards, keptBoards } from './kept-boards.ts';
import { BOARDS_CHANNEL, isListRequest, writeShare } from './shared-here.ts';

const board = (name: string) => ({
  boardId: name,
  name,
  invitation: `https://boards.example/#${name.padEnd(40, 'a')}`,
});
const MINUTE = 60_000;

const { pubkey: account, nip44 } = createLocalSignerFromNsec('3'.padStart(64, '0'));
if (!nip44) throw new Error('a local signer encrypts');

/** A member who is in the room with one device. */
function enter(room: LogRoom, number: number, kept: KeptBoards | null, options = {}) {
  const { clock } = room;
  const writer = createWriter(clock, number, `Member ${number}`);
  const channel = openLog(room, { writer, channel: BOARDS_CHANNEL, ...options });
  const life = createLife();
  const device = publicKeyOf(writer.deviceSk);
  const boards = followSharedBoards({
    channel,
    kept,
    clock,
    random: () => number / 10,
    device,
    hasNewKey: 'epoch' in options,
    signal: life.signal,
  });
  const leave = async () => {
    await life.close();
    channel.close();
  };
  onTestFinished(leave);
  const texts = () => channel.messages().map(({ text }) => text);
  return { channel, leave, texts, names: () => boards.list().map(({ name }) => name) };
}

test('a member who comes after the room has changed its key gets the boards from the others, each once', async () => {
  const room = createRoom();
  const { clock } = room;
  const store = personInMemory();
  const kept = keptBoards({ store, account, roomId, nip44 });
  const [ann, ben] = [enter(room, 2, kept), enter(room, 3, null)];
  for (const name of ['Tea', 'Cake']) await ann.channel.send(writeShare(board(name)));
  await clock.pass(MINUTE);
  expect(ben.names()).toEqual(['Cake', 'Tea']);

  const past = [{ ...epoch, leftAt: nowSeconds(clock) }];
  for (const { channel } of [ann, ben]) channel.rekey(keysOf(9), past);
  await clock.pass(MINUTE);
  const cleo = enter(room, 4, null, { epoch: keysOf(9) });
  await clock.pass(MINUTE);
  expect(cleo.names()).toEqual(['Cake', 'Tea']);
  expect(cleo.texts().filter((text) => !isListRequest(text))).toHaveLength(2);

  // two keys later, Ann is the only one who was there, and this device alone remembers
  await Promise.all([ann, ben, cleo].map(({ leave }) => leave()));
  enter(room, 2, kept, { epoch: keysOf(10) });
  const dan = enter(room, 5, null, { epoch: keysOf(10) });
  await clock.pass(MINUTE);
  expect(dan.names()).toEqual(['Cake', 'Tea']);
  expect(store.keys().map((name) => store.get(name)?.includes('boards.example'))).toEqual([false]);
});

test.each([
  ['within a day', 'a later', { epoch: keysOf(9) }, MINUTE],
  ['after a week', 'its first', {}, 7 * 24 * 60 * MINUTE],
])('a member who comes back %s to a room under %s key does not ask again', async (_when, _which, options, pauseMs) => {
  const room = createRoom();
  for (let visit = 0; visit < 3; visit++) {
    const ann = enter(room, 2, null, options);
    await room.clock.pass(MINUTE);
    expect(ann.texts().filter(isListRequest)).toHaveLength(1);
    await ann.leave();
    await room.clock.sleep(pauseMs);
  }
});

test('a member who comes for the first time gets boards that relays have forgotten from another program', async () => {
  const room = createRoom();
  const kept = keptBoards({ store: personInMemory(), account, roomId, nip44 });
  await kept.save([board('Tea')]);
  enter(room, 2, kept);
  await room.clock.pass(MINUTE);
  const ben = enter(room, 3, null);
  await room.clock.pass(MINUTE);
  expect(ben.names()).toEqual(['Tea']);
});

test('kept boards that cannot be read are not overwritten', async () => {
  expectWarning('The boards of this chat could not be read');
  const room = createRoom();
  const store = personInMemory();
  const name = `quendle.room-boards.v1.${account}.${roomId}`;
  store.set(name, '{"chunks":[]}');
  const ann = enter(room, 2, keptBoards({ store, account, roomId, nip44 }));
  await ann.channel.send(writeShare(board('Tea')));
  await room.clock.pass(MINUTE);
  expect([ann.names(), store.get(name)]).toEqual([['Tea'], '{"chunks":[]}']);
});

test('as many boards as a chat may have are kept whole', async () => {
  const many = Array.from({ length: 50 }, (_, at) => ({
    ...board(`${at}`),
    invitation: `https://b.example/#${'a'.repeat(1500)}`,
  }));
  const kept = keptBoards({ store: personInMemory(), account, roomId, nip44 });
  await kept.save(many);
  expect(await kept.load()).toEqual(many);
});
