/*
 * Follows one storage request through a lost answer, a repeated send and a retry. `setUp` prepares
 * the request in a coordinator turn, then builds two ways that share one inbox, one clock and one
 * `answer` flag but carry different permissions. The test sends through the first way, offers the
 * second to show that it is refused, and ends by asking the ordinary outbox what it knows. The
 * steps depend on each other, since each starts from the record the one before has left.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal } from '../../storage/rendezvous-vault.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { device, person } from '../formats/formats-fixture.ts';
import { readKeeperInboxPermission } from '../formats/inbox-permission.ts';
import { createInboxSigning } from '../vault/sign-inbox-auth.ts';
import { createVaults } from '../vault/vault-fixture.ts';
import { depositToKeeperInbox } from './inbox-line.ts';
import { inboxSigner } from './inbox-signer.ts';
import { createKeeperInbox } from './keeper-inbox-fixture.ts';
import { createRevocationOutbox, createStorageOutbox, type PrivateWay } from './outbox.ts';
import { prepareStorageRequest } from './prepare-storage-request.ts';
import { box, id, kay, memberWith, otherDevice, permissionWith, signerOf, T } from './revocation-fixture.ts';

/** Ann has lost her other device. Kay, who keeps the home server, lets the one in her hands leave requests there. */
async function setUp() {
  const { openWindow, world } = await createVaults();
  const { context, coordinator, vault } = openWindow();
  await vault.overview(context());
  // Both permissions name the same device and are asked for with a different grant, so the second
  // makes a way that differs from the prepared one in its permission and not in its route or box.
  const [permission, again] = [permissionWith({ device }), permissionWith({ device, grant: 'ef'.repeat(16) })];
  const own = memberWith({ leafId: id(6), own: true, device });
  const group = { session: id(41), members: [own, memberWith({ device: otherDevice })] };
  const target = { leaf: id(5), expectedStorageKeeper: kay, box, permission };
  const prepared = await coordinator.transact(
    person,
    (turn) => prepareStorageRequest(turn, { persona: person, device }, group, target, T),
    () => true,
  );
  if (prepared.state !== 'active') throw new Error(prepared.state);

  const signal = createRevisionSignal(createMemoryStore(), 'revision');
  const now = () => world.now;
  const signing = createInboxSigning({ coordinator, signal, now });
  const inbox = createKeeperInbox((pubkey) => pubkey === device);
  const line = { link: inbox.link, box, clock: createFakeClock(T * 1000) };
  // Both ways read this object at each deposit, so the test can switch the failure on and off
  // after they are built.
  const answer = { isLost: false };
  const wayWith = (event: typeof permission): PrivateWay => {
    const allowed = readKeeperInboxPermission(event, T);
    const signer = inboxSigner(signing, context(), allowed, async () => 'approve');
    return {
      signer: signerOf(1),
      random: () => 0.5,
      routeId: box.routeId,
      permission: allowed,
      async deposit(wrap, current) {
        // The deposit is finished before the error is thrown: the inbox has the request, while the
        // sender sees a failure.
        await depositToKeeperInbox({ ...line, signer, current }, wrap);
        if (answer.isLost) throw new Error('The answer was lost.');
      },
    };
  };
  const needs = { coordinator, context: context(), lock: createLock(), now };
  return { ...inbox, needs, operation: prepared.value, answer, world, way: wayWith(permission), other: wayWith(again) };
}

test('the keeper of a home server is asked there alone, and a second try brings the very same', async () => {
  const { needs, operation, answer, world, way, other, events } = await setUp();
  const outbox = createStorageOutbox(needs);
  answer.isLost = true;
  await expect(outbox.send(operation, way)).rejects.toThrow('The answer was lost.');
  // The request may have arrived, so it stays on record as unconfirmed and keeps revision 1 for
  // the next try.
  expect(await outbox.records()).toMatchObject({ value: [{ requestState: 'unconfirmed', requestRevision: 1 }] });

  answer.isLost = false;
  const sent = { requestState: 'sent', requestRevision: 1, sentAt: T };
  for (let times = 0; times < 2; times++) expect(await outbox.send(operation, way)).toMatchObject({ value: sent });
  // Three sends leave two equal events: the one whose answer was lost, and its repeat. The send
  // after the confirmed one adds nothing.
  expect(events).toEqual([events[0], events[0]]);

  // A retry is held to the retained permission too, even where route and box are the same.
  await expect(outbox.retry(operation, 1, other)).rejects.toThrow('No public fallback is allowed.');
  world.now = T + 60;
  expect(await outbox.retry(operation, 1, way)).toMatchObject({ value: { requestRevision: 2 } });
  // With the same needs, the ordinary outbox lists nothing, so the request does not show up among
  // those that may go to relays.
  expect(await createRevocationOutbox(needs).records()).toMatchObject({ value: [] });
});
