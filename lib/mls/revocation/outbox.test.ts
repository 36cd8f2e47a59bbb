/*
 * Drives the public outbox from a noted device to a published request. The clock, the signed-in
 * person and the list of publications sit in one mutable world object, which the outbox reads
 * through callbacks, so a test can change them while a request is under way. Failures are brought
 * about by replacing one function of the way.
 */
import { expect, test } from 'vitest';
import { createLock, enrolledPersona } from '../custody/custody-fixture.ts';
import type { ConfirmedState } from '../custody/types.ts';
import { standaloneRevocationId } from './bindings.ts';
import { recordRevocationObservations } from './observations.ts';
import { createRevocationOutbox, type PublicWay } from './outbox.ts';
import { ann, id, kay, lostDevice, memberWith, signerOf, T, WEEK } from './revocation-fixture.ts';
import type { RequestPublication } from './send-request.ts';

const operation = standaloneRevocationId(ann, kay, lostDevice);

function activeValue<T>(state: ConfirmedState<T>): T {
  if (state.state === 'active') return state.value;
  throw new Error(JSON.stringify(state));
}

/** Ann's device was seen in a group that Kay keeps. */
async function withLostDevice(name: string) {
  const { witness, enrolment, start } = await enrolledPersona(name, ann);
  witness.enrol(enrolment);
  const { coordinator } = start();
  const world = { now: T, isAnn: true, published: [] as RequestPublication[] };
  const current = () => world.isAnn;
  const group = { sender: ann, keeper: kay, session: id(41), members: [memberWith()] };
  // The outbox asks about devices already noted, so this has to come before the first send.
  activeValue(await coordinator.transact(ann, (turn) => recordRevocationObservations(turn, group, T), current));

  const needs = { coordinator, context: { persona: ann, current }, lock: createLock(), now: () => world.now };
  // The signer's key has to be Ann's, as the outbox refuses a signer who is not the persona in its
  // context.
  const way: PublicWay = {
    signer: signerOf(1),
    random: () => 0,
    relaysOf: async () => ['wss://relay.example/'],
    publish: async (publication) => void world.published.push(publication),
  };
  return { world, way, outbox: createRevocationOutbox(needs) };
}

test('the keeper is asked about a lost device once, and again only when the person says so', async () => {
  const { world, way, outbox } = await withLostDevice('revocation-once');
  expect(activeValue(await outbox.records())).toMatchObject([{ operation, requestState: 'none', sentAt: null }]);

  const sent = { requestState: 'sent', requestRevision: 1, sentAt: T, requestExpiration: T + WEEK };
  // Both calls take the same lock. The second begins after the first has been confirmed, finds
  // that request, and reports it without publishing.
  const both = await Promise.all([outbox.send(operation, way), outbox.send(operation, way)]);
  expect(both.map(activeValue)).toMatchObject([sent, sent]);
  expect(world.published).toHaveLength(1);

  // Revision 0 is turned down before the lock is taken, since there is no earlier attempt to
  // follow. Revision 2 fails because the current one is 1.
  await expect(outbox.retry(operation, 0, way)).rejects.toThrow('Check the current request before retrying.');
  await expect(outbox.retry(operation, 2, way)).rejects.toThrow('The request changed.');
  world.now = T + WEEK;
  // The attempt has run out by now, yet a plain send does not start another. Only retry, naming
  // revision 1, leads to revision 2.
  await expect(outbox.send(operation, way)).rejects.toThrow('Check the current request before choosing a fresh retry.');
  expect(activeValue(await outbox.retry(operation, 1, way))).toMatchObject({ requestRevision: 2, sentAt: T + WEEK });
  expect(world.published).toHaveLength(2);
});

test('a request is not called sent as long as it may not have arrived', async () => {
  const { world, way, outbox } = await withLostDevice('revocation-unsure');
  const broken: PublicWay = {
    ...way,
    publish: async () => {
      throw new Error('The relays are gone.');
    },
  };
  // The attempt is recorded before publishing, so the failure leaves revision 1 behind without
  // confirmation.
  await expect(outbox.send(operation, broken)).rejects.toThrow('The relays are gone.');
  const unsure = { requestState: 'unconfirmed', requestRevision: 1, sentAt: null };
  expect(activeValue(await outbox.send(operation, way))).toMatchObject(unsure);
  // The second send had a working way and still published nothing, because the first request might
  // have arrived.
  expect(world.published).toEqual([]);
  expect(activeValue(await outbox.retry(operation, 1, way))).toMatchObject({
    requestState: 'sent',
    requestRevision: 2,
  });
});

test('no request goes out once another person has signed in, or the clock went back', async () => {
  const { world, way, outbox } = await withLostDevice('revocation-left');
  const meanwhile = (change: () => void): PublicWay => ({
    ...way,
    // Makes the change after the attempt has begun and before the author is checked again, which
    // is the last check before sending.
    async relaysOf(keeper) {
      change();
      return way.relaysOf(keeper);
    },
  });
  // The attempt was created at T, so at T - 1 it does not count as timely.
  const backwards = meanwhile(() => {
    world.now = T - 1;
  });
  await expect(outbox.send(operation, backwards)).rejects.toThrow('The request time changed.');
  world.now = T;
  const leaving = meanwhile(() => {
    world.isAnn = false;
  });
  // The interrupted send had already used revision 1, so that is the one to retry. The clock is
  // back at T, which leaves the account as the sole reason to stop.
  await expect(outbox.retry(operation, 1, leaving)).rejects.toThrow('The requesting account changed.');
  expect(world.published).toEqual([]);
});
