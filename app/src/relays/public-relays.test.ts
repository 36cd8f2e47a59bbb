/*
 * Plays out whole conversations over simulated relays, to check that rooms keep working after key
 * changes, cut lines and in a window with many rooms. Each test builds the same room through
 * `createRoom`, which opens one window for Ann and one for Ben on a shared network. Time moves
 * only when a test lets the clock pass, so requests are started first and awaited after.
 */
import { expect, test } from 'vitest';
import { NO_ARCHIVE } from '../../../lib/chat/archive-port.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createPerson, type Person } from '../../../lib/session/person-fixture.ts';
import { authoritySk, roomId, secret, type World } from '../../../lib/session/session-fixture.ts';
import { createRoomWatch } from '../rooms/list/room-watch.ts';
import { createNetwork, roomIdOf } from './windows-fixture.ts';

/**
 * Takes the place of chance, so that what depends on it comes out alike in each run.
 */
const half = () => 0.5;

/** Ann keeps the room. Ben was there once, and his device keeps what it needs to watch it. */
async function createRoom() {
  const network = createNetwork(half);
  const { clock, openWindow } = network;
  // Only the clock and the relay are given. Code that read another field of this `World` would
  // find it undefined.
  const worldIn = ({ connections }: ReturnType<typeof openWindow>) =>
    ({ clock, relay: { connect: () => connections.pool(`room:${roomId}`) } }) as unknown as World;
  const deviceSk = generateDeviceKeys().secretKey;
  // `sealSks` hands out this very array, so seals retained later are seen by whoever asks again.
  const seals: Uint8Array[] = [];
  const device = { deviceSk, sealSks: () => seals, credential: null as NostrEvent | null };
  const ann = createPerson(worldIn(openWindow()), 'Ann', { room: { authoritySk } });
  const ben = createPerson(worldIn(openWindow()), 'Ben', {
    device: { deviceSk },
    person: {
      async retainCredential(credential: NostrEvent, sealSk: Uint8Array) {
        device.credential = credential;
        // A copy, so that the kept bytes survive if the caller overwrites its own.
        seals.push(sealSk.slice());
      },
    },
  });
  await ann.comes();
  await ben.comes();

  /** The relay needs time for its answer. */
  async function during<T>(work: Promise<T>): Promise<T> {
    // `work` is already running when it is passed in. Awaiting it before the clock moves would
    // wait for an answer that cannot come.
    await clock.pass(2_000);
    return work;
  }
  const says = (person: Person, text: string) => during(person.here().chat.send(text));
  const changesKey = () => during(ann.here().rekey({ scheduled: true }));
  return { ...network, worldIn, ann, ben, device, during, says, changesKey };
}

test('after a lost line a room hears again, however often its key has changed', async () => {
  const { clock, relays, ann, ben, says, changesKey } = await createRoom();
  for (let time = 0; time < 6; time++) await changesKey();
  relays[0]?.cut();
  await clock.pass(6_000);
  await says(ben, 'Are you there?');
  expect(ann.reads()).toEqual(['Ben: Are you there?']);
});

test('a watched room tells what came under many earlier keys, and what is new', async () => {
  const { clock, relays, openWindow, ann, ben, device, says, changesKey } = await createRoom();
  const since = nowSeconds(clock);
  await ben.goes();
  // The key changes after each text, the fifth included, so none of the five came under the key
  // that holds when the watch starts.
  for (const text of ['1', '2', '3', '4', '5']) {
    await says(ann, text);
    await changesKey();
  }
  const watch = createRoomWatch({
    room: { secret, authority: localIdentity(authoritySk).pubkey },
    clock,
    random: half,
    archive: NO_ARCHIVE,
    device,
    participant: ben.pubkey,
    selfName: 'Ben',
    since,
    transport: openWindow().connections.pool(`room:${roomId}`),
    kept: { keepName() {}, keepLogo() {} },
    on: { change() {} },
  });
  const texts = () => watch.chat?.messages().map(({ text }) => text);
  await clock.pass(5_000);
  expect(texts()).toEqual(['1', '2', '3', '4', '5']);
  relays[0]?.cut();
  await clock.pass(6_000);
  await says(ann, 'new');
  expect(texts()).toEqual(['1', '2', '3', '4', '5', 'new']);
  expect(relays[0]?.notices).toEqual([]);
});

test('a member with many rooms is seen at once in the one that they open', async () => {
  const { clock, relays, openWindow, worldIn, ann } = await createRoom();
  const window = openWindow();
  for (let room = 1; room <= 14; room++) {
    window.connections.pool(`room:${roomIdOf(room)}`).subscribe([{ kinds: [1460], '#d': [roomIdOf(room)] }], () => {});
  }
  // Zoe shares the window, and so its connections, with the fourteen subscriptions above.
  const zoe = createPerson(worldIn(window), 'Zoe');
  await zoe.comes();
  await clock.pass(1_000);
  expect(relays[0]?.notices).toEqual([]);
  expect(
    ann
      .here()
      .participants()
      .map(({ name }) => name),
  ).toContain('Zoe');
});
