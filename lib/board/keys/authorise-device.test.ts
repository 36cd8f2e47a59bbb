import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { createLife } from '../../flow/life.ts';
import type { Lock } from '../../flow/lock.ts';
import { createTurns } from '../../flow/turns.ts';
import { type EventSigner, signEvent } from '../../nostr/event.ts';
import { generateDeviceKeys } from '../../session/kit.ts';
import type { BoardPerson } from '../ports.ts';
import { openPlosketDatabase, type PlosketDatabase } from '../store/open-database.ts';
import { authoriseDevice, readPersonCredential } from './authorise-device.ts';
import { loadLocalIdentity } from './local-identity.ts';
import { deviceLoginStorage } from './login-storage.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

let database: PlosketDatabase;
beforeEach(async () => {
  globalThis.indexedDB = new IDBFactory();
  database = await openPlosketDatabase();
});

function signIn() {
  const { secretKey, pubkey } = generateDeviceKeys();
  const life = createLife();
  const sign = vi.fn<EventSigner['signEvent']>(async (event) => signEvent(event, secretKey));
  const signer = { pubkey, signEvent: sign } as unknown as BoardPerson['signer'];
  const person: BoardPerson = { current: life.current, signal: life.signal, pubkey, signer };
  const clock = createFakeClock();
  const inTurn = createTurns();
  const lock: Lock = (_name, work) => inTurn(work);
  return {
    pubkey,
    sign,
    clock,
    leave: life.close,
    authorise: (renew = false) =>
      runAttempt(person, (attempt) => authoriseDevice(attempt, { database, person, clock, lock, renew })),
    kept: async () => {
      const { pubkey: device } = await loadLocalIdentity(database, 'device');
      return readPersonCredential(database, pubkey, device, nowSeconds(clock));
    },
  };
}

test('a device has one key, and none is made in place of one that cannot be right', async () => {
  const [first, second] = await Promise.all([1, 2].map(() => loadLocalIdentity(database, 'device')));
  expect(second).toEqual(first);
  first?.secretKey.fill(0);
  expect(await loadLocalIdentity(database, 'device')).toEqual(second);
  expect((await loadLocalIdentity(database, 'stash-uploader')).pubkey).not.toBe(second?.pubkey);

  const wrong = { id: 'identity:key:device', secretKey: new Uint8Array(32).fill(5), pubkey: second?.pubkey };
  await database.write(['device'], ({ device }) => device.put(wrong));
  await expect(loadLocalIdentity(database, 'device')).rejects.toThrow('refusing to rotate it silently');
});

test('a person approves a device once, and again only when that runs out', async () => {
  const ann = signIn();
  expect(await ann.kept()).toBeNull();
  const [one, other] = await Promise.all([ann.authorise(), ann.authorise()]);
  expect(one).toEqual(other);
  expect(await ann.kept()).toEqual(one);
  expect(one?.renewalDue).toBe(false);
  expect(await ann.authorise(true)).toEqual(one);
  expect(ann.sign).toHaveBeenCalledOnce();

  await ann.clock.pass(2_588_400_000 - 7 * DAY_MS);
  expect(await ann.authorise()).toEqual({ credential: one?.credential, renewalDue: true });
  const renewed = await ann.authorise(true);
  expect(renewed?.renewalDue).toBe(false);
  expect(ann.sign).toHaveBeenCalledTimes(2);
  await ann.clock.pass(30 * DAY_MS);
  expect(await ann.kept()).toBeNull();
  expect(await signIn().kept()).toBeNull();
});

test('nothing is kept of a person who has signed out while their signer was asked', async () => {
  const ann = signIn();
  const signed = ann.sign.getMockImplementation() as EventSigner['signEvent'];
  ann.sign.mockImplementation(async (event) => {
    await ann.leave();
    return signed(event);
  });
  expect(await ann.authorise()).toBeUndefined();
  expect(await ann.kept()).toBeNull();
});

test('a sign-in is kept until another window has a newer version', async () => {
  let isCurrent = true;
  const storage = deviceLoginStorage(database, () => isCurrent);
  expect(await storage.get('a')).toBeNull();
  await storage.set('a', '');
  expect(await storage.get('a')).toBe('');
  await storage.remove('a');
  expect(await storage.get('a')).toBeNull();
  await database.write(['device'], ({ device }) => device.put({ id: 'identity:obrin-login:a', value: 1 }));
  await expect(storage.get('a')).rejects.toThrow('Invalid stored Obrin session value');
  isCurrent = false;
  await expect(storage.set('a', 'b')).rejects.toThrow('Plosket was updated; reload before signing in');
});
