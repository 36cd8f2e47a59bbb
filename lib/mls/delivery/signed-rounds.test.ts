/*
 * Drives a group of two through the delivery client and the driver round, with an in-memory store
 * answering the requests. Each call of the local `round` builds a new client and a new driver,
 * because closing a driver ends it for good. What has to last from one round to the next lies
 * outside: the store, the lock, the world and the consent mock.
 */
import { expect, test, vi } from 'vitest';
import { createMlsStore } from '../../../testing/mls-store.ts';
import { fromBase64url } from '../../crypto/bytes.ts';
import { createLock } from '../custody/custody-fixture.ts';
import * as engine from '../engine/engine.ts';
import { activeValue, approve, createWorld } from '../rooms/rooms-fixture.ts';
import { createMlsDeliveryClient } from './client.ts';
import { createMlsDriverRound } from './round.ts';

test('a group goes over requests that each device signs, and its person is asked once', async () => {
  vi.stubEnv('MLS_INVITATION_PROFILE', 'admin2');
  vi.stubEnv('ACCOUNT_NETWORK_DEFAULT', 'private-invitations');
  const { clock, now, node, box, newPerson, add } = createWorld();
  const store = createMlsStore(box, now);
  const card = fromBase64url(node.signCard(now(), 1).card);
  const route = { routeId: 'home', card, cardSerial: 1n, cardVerifiedAt: BigInt(now()) };
  const lock = createLock();
  const consent = vi.fn(approve);

  async function round({ vault, driver, custody, session }: Awaited<ReturnType<typeof newPerson>>) {
    const client = createMlsDeliveryClient({
      transport: { request: async (request) => store.answer(request) },
      route,
      box: box.homeBox,
      vault,
      context: custody().vault,
      consent,
      current: () => true,
      clock,
      engine,
    });
    const needs = { rooms: driver, client, custody: custody(), session, lock, clock };
    const driven = createMlsDriverRound({ ...needs, shutdown: async () => {} });
    const result = await driven.round();
    await driven.close();
    return result;
  }

  const [ann, ben] = [await newPerson(), await newPerson()];
  await ann.create();
  activeValue(await add(ann, ben));
  expect(await round(ann)).toMatchObject({ state: 'done', delivered: 2, stalled: false });
  await ann.say('hello');
  // Ann goes first, as her round sends the text that Ben's round then brings him.
  for (const each of [ann, ben]) expect(await round(each)).toMatchObject({ state: 'done', phase: 'Active' });
  expect(await ben.heard()).toEqual(['hello']);
  // Three clients were built, two for Ann and one for Ben, yet consent was asked twice: once for
  // each person.
  expect(consent).toHaveBeenCalledTimes(2);
});
