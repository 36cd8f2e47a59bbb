import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { Account } from '../account/account-context.ts';
import { participantKey } from '../records/participant-key.ts';
import { leaveName, noteGuest, savePersonName, takeGuestName } from '../records/person-name.ts';
import { loadSavedRoom, writeSavedRoom } from '../records/saved-room.ts';
import { endSavedRoom, markRoomJoined } from '../records/saved-rooms.ts';
import { createAccountRooms } from '../rooms/of-account/account-rooms.ts';
import { keeperKey } from './link/keeper-key.ts';
import { openWindow } from './ways-in-fixture.ts';

function accountOf(byte: number): Account {
  const signer = localIdentity(new Uint8Array(32).fill(byte));
  return { pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account;
}
const [ANN, EVE, BEN] = [5, 6, 7].map(accountOf) as [Account, Account, Account];

/** Ann makes a room, or a guest does, where it is for Ben and Ann alone if it is private. */
async function start({ isPrivate = false, maker = ANN as Account | null, asks = false } = {}) {
  const clock = createFakeClock();
  const window = openWindow({ clock, relay: createMemoryRelay() });
  const { ways, stage, records, person, page } = window;
  if (maker) await person.account.replace(maker);
  const members = [ANN.pubkey, BEN.pubkey].sort();
  const chat = { policy: { tier: 'open', members }, relays: page.defaultRelays } as const;
  const room = { name: 'Choir', asks, lifetime: null, ...(isPrivate && { chat }) };
  await ways.start(room, new AbortController().signal);
  await clock.pass(3000);
  const { access, session } = window.room();
  await session.chat.send('Hello');
  await clock.pass(1000);
  stage.show(null);
  await clock.pass(3000);
  const { roomId, participant } = session;
  return { clock, ways, stage, records, storage: page.storage, account: person.account, access, roomId, participant };
}

test('a private chat that is over is read by no other person who uses the computer', async () => {
  const { clock, ways, stage, records, account, roomId } = await start({ isPrivate: true });
  endSavedRoom(records, roomId, nowSeconds(clock));
  const seen = [];
  for (const person of [EVE, ANN]) {
    await account.replace(person);
    ways.open(loadSavedRoom(records, roomId)?.link ?? '');
    await clock.pass(3000);
    seen.push(stage.shown?.phase.at);
    stage.show(null);
    await clock.pass(3000);
  }
  expect(seen).toEqual(['failed', 'over']);
});

/** As the records have it when the account enters the room: its other devices keep the room, too, if this one does. */
function enterWith(account: Account, { storage, records, clock, roomId }: Awaited<ReturnType<typeof start>>): void {
  markRoomJoined(records, roomId, nowSeconds(clock), account.pubkey);
  const rooms = createAccountRooms({ storage, records, clock, pubkey: account.pubkey, forgetRoomData() {} });
  const room = loadSavedRoom(records, roomId);
  if (!room) throw new Error('The room is not listed.');
  rooms.put(roomId, room, rooms.keys.join(roomId, room, { secret: null, owner: null }));
}

test.each([true, false])('only the account that made a room keeps it at a shared computer (asks: %s)', async (asks) => {
  const computer = await start({ asks });
  const { records, access } = computer;
  if (!access) throw new Error('The room has no access.');
  leaveName(records, ANN.pubkey);
  enterWith(EVE, computer);
  leaveName(records, EVE.pubkey);
  savePersonName(records, null, 'Gus');
  noteGuest(records);
  const guest = publicKeyOf(participantKey(records, null, 0));
  const keeps = [EVE.pubkey, guest, ANN.pubkey].map((person) => keeperKey(records, person, access) !== null);
  expect(keeps).toEqual([false, false, true]);
});

test('a guest who made a room keeps it, also with the account by which they sign in, and after others were there', async () => {
  for (const asks of [true, false]) {
    const computer = await start({ maker: null, asks });
    const { records, access, participant: guest } = computer;
    if (!access) throw new Error('The room has no access.');
    const keeps = (person: string) => keeperKey(records, person, access) !== null;
    savePersonName(records, null, 'Ann');
    takeGuestName(records, ANN.pubkey);
    enterWith(ANN, computer);
    leaveName(records, ANN.pubkey);
    enterWith(EVE, computer);
    expect([ANN.pubkey, EVE.pubkey, guest].map(keeps)).toEqual([true, false, true]);
    leaveName(records, EVE.pubkey);
    noteGuest(records);
    expect([ANN.pubkey, EVE.pubkey, guest].map(keeps)).toEqual([true, false, true]);
  }
});

test('a guest keeps the room that they made with an earlier version, where another person has entered it with an account', async () => {
  const computer = await start({ maker: null });
  const { records, access, roomId, participant: guest } = computer;
  const room = loadSavedRoom(records, roomId);
  if (!access || !room) throw new Error('The room is not listed.');
  writeSavedRoom(records, { ...room, madeBy: undefined });
  enterWith(EVE, computer);
  leaveName(records, EVE.pubkey);
  noteGuest(records);
  expect(keeperKey(records, guest, access)).not.toBeNull();
  expect(keeperKey(records, ANN.pubkey, access)).toBeNull();
});
