import { expect, test } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import type { Account } from '../account/account-context.ts';
import { saveRoomOwnerRecord } from '../records/room-owner.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { endSavedRoom } from '../records/saved-rooms.ts';
import { keeperKey } from './link/keeper-key.ts';
import { openWindow } from './ways-in-fixture.ts';

function accountOf(byte: number): Account {
  const signer = localIdentity(new Uint8Array(32).fill(byte));
  return { pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account;
}
const [ANN, EVE, BEN] = [5, 6, 7].map(accountOf) as [Account, Account, Account];

/** Ann makes a room, which is for Ben and her alone if it is private. */
async function start({ isPrivate = false } = {}) {
  const clock = createFakeClock();
  const window = openWindow({ clock, relay: createMemoryRelay() });
  const { ways, stage, records, person, page } = window;
  await person.account.replace(ANN);
  const members = [ANN.pubkey, BEN.pubkey].sort();
  const chat = { policy: { tier: 'open', members }, relays: page.defaultRelays } as const;
  const room = { name: 'Choir', asks: false, lifetime: null, ...(isPrivate && { chat }) };
  await ways.start(room, new AbortController().signal);
  await clock.pass(3000);
  const { access, session } = window.room();
  await session.chat.send('Hello');
  await clock.pass(1000);
  stage.show(null);
  await clock.pass(3000);
  return { clock, ways, stage, records, account: person.account, access, roomId: session.roomId };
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

test('a room that an account keeps is kept by no other person who uses the computer', async () => {
  const { records, access, roomId } = await start();
  if (!access) throw new Error('The room has no access.');
  const key = keeperKey(records, ANN.pubkey, access);
  if (!key) throw new Error('Ann does not keep her room.');
  saveRoomOwnerRecord(records, roomId, ANN.pubkey, { key: toHex(key), members: [], removed: [] });
  expect([EVE, ANN].map(({ pubkey }) => keeperKey(records, pubkey, access))).toEqual([null, key]);
});
