import { expect, onTestFinished, test, vi } from 'vitest';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { startFiles } from '../../../testing/files.ts';
import { startRelay } from '../../../testing/relay.ts';
import { newSecretKey } from '../../crypto/nostr-keys.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { nowSeconds, systemClock } from '../../flow/clock.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { copyEvents } from '../../nostr/event-copies.ts';
import { RelayBackoff } from '../../nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../nostr/shared-sockets.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { createBoardRelays } from '../relays/board-relays.ts';
import { STASH_MANIFEST_KIND } from '../relays/stash-manifest.ts';
import type { SavedBoard } from './board-list.ts';
import { AUTHORITY_KEY_TEXT, listOf, savedBoard } from './board-list-fixture.ts';
import { lookAfterSavedList } from './daily-look.ts';
import { A, addDevice, B, createWorld, SERVER } from './recovery-fixture.ts';

const DAY_MS = 86_400_000;
const EMPTY = signEvent({ kind: 1, created_at: 0, tags: [], content: '' }, newSecretKey());
const [tea, garden, trip] = [savedBoard(1, { name: 'Tea' }), savedBoard(2), savedBoard(3)];

test('a new device finds all boards with one relay down, and again after the relays have forgotten them', async () => {
  const [first, second, files] = await Promise.all([startRelay(), startRelay(), startFiles()]);
  onTestFinished(async () => void (await Promise.all([first.close(), files.close()])));
  const addresses = [first.url, second.url];
  const connect = () => {
    const openSocket = (url: string) => new WebSocket(url);
    const backoff = new RelayBackoff(systemClock);
    const sharedSockets = new SocketMultiplexer({ clock: systemClock, openSocket, backoff });
    const needs = { clock: systemClock, random: Math.random, openSocket, backoff, sharedSockets };
    const relays = createBoardRelays(addresses, { ...needs, timeoutMs: 60_000 });
    onTestFinished(relays.close);
    return { relays, clock: systemClock, fetch };
  };
  const laptop = await addDevice({ ...connect(), servers: [`${files.url}/`] });
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  await second.close();

  const phone = await addDevice({ ...connect(), servers: [] });
  const found = await phone.run(phone.access.read);
  expect([found.boards, found.servers]).toEqual([listOf(tea), [`${files.url}/`]]);

  const again = await startRelay({ port: Number(new URL(second.url).port) });
  onTestFinished(again.close);
  first.lose(STASH_MANIFEST_KIND);
  const restarted = laptop.start(connect());
  await restarted.run((attempt) => restarted.access.sync(attempt, listOf(garden)));
  expect((await phone.run(phone.access.read)).boards).toEqual(listOf(tea, garden));
});

test('a change that was on its way when the program was killed arrives after the next start, with the same manifest', async () => {
  expectWarning('no relay has taken the saved list yet');
  const world = createWorld();
  const device = await addDevice(world);
  await device.run((attempt) => device.access.sync(attempt, listOf(tea)));

  const { publish } = world.relays;
  for (const isSent of [true, false]) {
    const before = world.published.size;
    const dying = device.start({
      relays: {
        ...world.relays,
        async publish(relay, event) {
          if (isSent) await publish(relay, event);
          void dying.kill();
          return { status: 'unavailable' };
        },
      },
    });
    const board = isSent ? garden : trip;
    expect(await dying.run((attempt) => dying.access.sync(attempt, listOf(board)))).toBeUndefined();
    const next = device.start();
    const { boards, manifest } = await next.run((attempt) => next.access.sync(attempt, listOf()));
    expect(boards.boards).toContainEqual(board);
    expect([world.published.size, world.manifests.get(B)]).toEqual([before + 1, manifest]);
  }
});

test('two devices that write at once lose nothing of each other', async () => {
  expectWarning('no relay has taken the saved list yet');
  const world = createWorld();
  const [laptop, phone] = [await addDevice(world), await addDevice(world)];
  const { publish } = world.relays;
  let other: Promise<unknown> | undefined;
  const writeOther = async () => {
    await world.clock.pass(1000);
    await phone.run((attempt) => phone.access.sync(attempt, listOf(garden)));
  };
  const meanwhile = laptop.start({
    relays: {
      ...world.relays,
      async publish(relay, event) {
        other ??= writeOther();
        await other;
        return publish(relay, event);
      },
    },
  });
  const { boards } = await meanwhile.run((attempt) => meanwhile.access.sync(attempt, listOf(tea)));
  expect(boards).toEqual(listOf(tea, garden));
  expect((await phone.run(phone.access.read)).boards).toEqual(boards);
});

test('a change waits two minutes for a relay that is away, and then goes on by itself', async () => {
  const world = createWorld();
  const device = await addDevice(world);
  world.away.add(A);
  const hearOfSilence = vi.fn();
  const saving = device.run((attempt) => device.access.sync(attempt, listOf(tea), hearOfSilence));
  await expect.poll(() => hearOfSilence).toHaveBeenCalled();
  const since = world.clock.steadyMs();
  expect((await world.settled(saving)).boards).toEqual(listOf(tea));
  expect(world.clock.steadyMs() - since).toBeGreaterThanOrEqual(120_000);
});

test.each([
  ['and both relays answer', []],
  ['and the other one is away by then', [A]],
])('a board that only the returning relay names stays in the list: %s', async (_how, away) => {
  expectWarning('an older list of boards cannot be read');
  expectWarning('a file server is not reached');
  const world = createWorld();
  const [laptop, phone] = [await addDevice(world), await addDevice(world)];
  const save = async ({ run, access }: typeof laptop, board: SavedBoard, away: string) => {
    world.away.add(away);
    await world.settled(run((attempt) => access.sync(attempt, listOf(board))));
    world.away.delete(away);
  };
  // each of the two begins a list, with a key of its own
  await save(phone, garden, A);
  await save(laptop, trip, B);
  expect(world.manifests.get(A)).not.toEqual(world.manifests.get(B));

  // the file server is away as well: what cannot be read is not replaced either
  world.away.add(SERVER);
  const outdated = world.manifests.get(B);
  await laptop.run(laptop.access.lookAfter).catch(() => {});
  expect(world.manifests.get(B)).toEqual(outdated);

  world.away.delete(SERVER);
  for (const relay of away) world.away.add(relay);
  await world.settled(laptop.run(laptop.access.lookAfter));
  for (const relay of away) world.away.delete(relay);
  await laptop.run(laptop.access.lookAfter);
  const newcomer = await addDevice(world);
  expect((await newcomer.run(newcomer.access.read)).boards).toEqual(listOf(garden, trip));
  expect(world.manifests.get(A)).toEqual(world.manifests.get(B));
});

test('relays that give an older list, though they were given the latest, are not believed', async () => {
  const world = createWorld();
  const device = await addDevice(world);
  await device.run((attempt) => device.access.sync(attempt, listOf(tea)));
  const old = new Map(world.manifests);
  await device.run((attempt) => device.access.sync(attempt, listOf(garden)));
  for (const [relay, manifest] of old) world.manifests.set(relay, manifest);
  const lying = device.start({ relays: { ...world.relays, publish: async () => ({ status: 'returned' }) } });
  await expect(world.settled(lying.run(lying.access.read))).rejects.toThrow('rollback or withholding');
  expect((await device.run(device.access.read)).boards).toEqual(listOf(tea, garden));
});

test('a list that the file servers have lost is written anew by a device that knows it', async () => {
  const world = createWorld();
  const keeper = savedBoard(4, { keys: { authorityKey: AUTHORITY_KEY_TEXT } });
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(keeper)));
  const phone = await addDevice(world);
  world.blobs.clear();
  await expect(phone.run(phone.access.read)).rejects.toThrow('no longer hold your board list');

  // the same server has closed down, and the person has chosen another one
  world.away.add(SERVER);
  const moved = laptop.start({ servers: ['https://other.example/'] });
  await moved.run((attempt) => moved.access.sync(attempt, listOf()));
  const found = await phone.run(phone.access.read);
  expect([found.boards, found.servers]).toEqual([listOf(keeper), ['https://other.example/']]);
});

test('a manifest that was signed while the clock stood a year ahead holds up nothing', async () => {
  expectWarning('no relay has taken the saved list yet');
  const world = createWorld();
  const device = await addDevice(world);
  const refusing = device.start({ relays: { ...world.relays, publish: async () => ({ status: 'unavailable' }) } });
  world.clock.setBack(-365 * DAY_MS);
  await expect(refusing.run((attempt) => refusing.access.sync(attempt, listOf(tea)))).rejects.toThrow(
    'No recovery relay',
  );
  world.clock.setBack(365 * DAY_MS);
  const { boards } = await device.run((attempt) => device.access.sync(attempt, listOf(garden)));
  expect(boards).toEqual(listOf(tea, garden));
});

test('a device is called as the person likes, once they have approved it', async () => {
  const world = createWorld();
  const { access, database, person, run } = await addDevice(world);
  await expect(run((attempt) => access.saveDeviceLabel(attempt))).rejects.toThrow('Approve this device');
  const approval = await runAttempt(person, (attempt) =>
    authoriseDevice(attempt, { database, person, clock: world.clock, lock: (_name, work) => work() }),
  );
  const labels = async (label?: string) =>
    (await run((attempt) => access.saveDeviceLabel(attempt, label))).boards.labels;
  const [first] = await labels();
  expect(first).toEqual({
    device: first?.device,
    label: `Device ${first?.device.slice(0, 8)}`,
    credential: approval?.credential,
  });
  expect(await labels('Laptop')).toEqual([{ ...first, label: 'Laptop' }]);
});

test('without a file server, a list is neither read nor written', async () => {
  const world = createWorld();
  const { access, run } = await addDevice({ ...world, servers: [] });
  expect(await run(access.read)).toEqual({ boards: listOf(), manifestId: null, servers: [] });
  await expect(run((attempt) => access.sync(attempt, listOf(tea)))).rejects.toThrow('Choose a file server');
});

test('a board that another device saves while the signer is asked stays in the list', async () => {
  const world = createWorld();
  const [laptop, phone] = [await addDevice(world), await addDevice(world)];
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  const { signEvent } = phone.person.signer;
  let isAsked = false;
  Object.assign(phone.person.signer, {
    async signEvent(event: Parameters<typeof signEvent>[0]) {
      if (!isAsked) {
        isAsked = true;
        await world.clock.pass(60_000);
        await laptop.run((attempt) => laptop.access.sync(attempt, listOf(garden)));
      }
      return signEvent(event);
    },
  });
  await phone.run((attempt) => phone.access.sync(attempt, listOf(trip)));
  expect((await phone.run(phone.access.read)).boards).toEqual(listOf(tea, garden, trip));
});

test('a file server that drops what was not opened for a week keeps the list, and gets back what it has lost', async () => {
  const world = createWorld();
  let openedAt = world.clock.nowMs();
  const fetch: typeof world.fetch = (url, request) => {
    if (world.clock.nowMs() - openedAt > 7 * DAY_MS) world.blobs.clear();
    openedAt = world.clock.nowMs();
    return world.fetch(url, request);
  };
  const laptop = await addDevice({ ...world, fetch });
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  const { person, database, access: recovery } = laptop;
  const asked = [vi.spyOn(person.signer.nip44, 'decrypt'), vi.spyOn(person.signer, 'signEvent')];
  lookAfterSavedList({ person, database, clock: world.clock, recovery });
  const phone = await addDevice({ ...world, fetch });
  const boards = async () => (await phone.run(phone.access.read)).boards;

  for (let day = 0; day < 10; day++) await world.clock.pass(DAY_MS);
  expect(await boards()).toEqual(listOf(tea));
  world.blobs.clear();
  await world.clock.pass(DAY_MS);
  await expect.poll(boards).toEqual(listOf(tea));
  for (const question of asked) expect(question).not.toHaveBeenCalled();

  // as an earlier version has left it
  await database.write(['device'], ({ device }) => device.delete(`identity:stash-journal:${person.pubkey}:sealed`));
  world.blobs.clear();
  await world.clock.pass(DAY_MS);
  await expect.poll(boards).toEqual(listOf(tea));
});

test('once a day, relays get back what they have lost, and the list what another device has left out', async () => {
  const world = createWorld();
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  const old = [...world.manifests];
  await world.clock.pass(1_000);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(garden)));
  world.manifests.delete(A);
  const { person, database, access: recovery } = laptop;
  const opened = vi.spyOn(person.signer.nip44, 'decrypt');
  lookAfterSavedList({ person, database, clock: world.clock, recovery });
  await expect.poll(() => world.manifests.get(A)).toEqual(world.manifests.get(B));
  expect(opened).not.toHaveBeenCalled();

  // this relay does not hear of later events
  const storedSoon: typeof world.relays.storedSoon = async (_filters, take) => {
    for (const [relay, manifest] of old) take(manifest, relay);
    return { queried: [A, B], eosed: [A, B], unavailable: [] };
  };
  const phone = await addDevice({ ...world, relays: { ...world.relays, storedSoon } });
  await world.clock.pass(1_000);
  await expect(phone.run((attempt) => phone.access.sync(attempt, listOf(trip)))).rejects.toThrow();
  const tablet = await addDevice(world);
  const boards = async () => (await tablet.run(tablet.access.read)).boards;
  expect(await boards()).toEqual(listOf(tea, trip));
  await world.clock.pass(DAY_MS);
  await expect.poll(boards).toEqual(listOf(tea, garden, trip));
});

test('relays that delete and refuse manifests of 30 days keep the list, without a question to the signer', async () => {
  const world = createWorld();
  world.limits.mostAgeSeconds = (30 * DAY_MS) / 1000;
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  const { person, database, access: recovery } = laptop;
  const asked = [vi.spyOn(person.signer.nip44, 'decrypt'), vi.spyOn(person.signer, 'signEvent')];
  lookAfterSavedList({ person, database, clock: world.clock, recovery });
  for (let day = 0; day < 35; day++) await world.clock.pass(DAY_MS);
  for (const question of asked) expect(question).not.toHaveBeenCalled();

  // the laptop is lost
  await laptop.kill();
  await world.clock.pass(20 * DAY_MS);
  const phone = await addDevice(world);
  expect((await phone.run(phone.access.read)).boards).toEqual(listOf(tea));
  await phone.run((attempt) => phone.access.sync(attempt, listOf(garden)));
  expect((await phone.run(phone.access.read)).boards).toEqual(listOf(tea, garden));
});

test('a device that was off for months still saves its boards on relays that refuse its last manifest', async () => {
  const world = createWorld();
  world.limits.mostAgeSeconds = (30 * DAY_MS) / 1000;
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  await world.clock.pass(100 * DAY_MS);
  const { boards } = await laptop.run((attempt) => laptop.access.sync(attempt, listOf(garden)));
  expect(boards).toEqual(listOf(tea, garden));
});

test('a device saves its boards however many copies a stranger makes for relays that refuse its last manifest', async () => {
  const world = createWorld();
  world.limits.mostAgeSeconds = (30 * DAY_MS) / 1000;
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  await world.clock.pass(100 * DAY_MS);
  const later = nowSeconds(world.clock) + 60;
  for (let index = 0; index < 100; index++) {
    const [copy] = copyEvents([EMPTY], { account: laptop.person.pubkey, subject: 'boards' }, newSecretKey(), later);
    for (const relay of [A, B]) await world.relays.publish(relay, copy as NostrEvent);
  }
  const saving = laptop.run((attempt) => laptop.access.sync(attempt, listOf(garden)));
  expect((await world.settled(saving)).boards).toEqual(listOf(tea, garden));
});

test('on a full disk, relays still get back the manifest that they have lost', async () => {
  expectWarning('could not be copied');
  const world = createWorld();
  const laptop = await addDevice(world);
  await laptop.run((attempt) => laptop.access.sync(attempt, listOf(tea)));
  await world.clock.pass(10 * DAY_MS);
  world.manifests.clear();
  vi.spyOn(laptop.database, 'write').mockRejectedValue(new DOMException('', 'QuotaExceededError'));
  expect((await laptop.run(laptop.access.read)).boards).toEqual(listOf(tea));
});
