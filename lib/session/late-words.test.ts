import { expect, test, vi } from 'vitest';
import type { Transport } from '../nostr/transport.ts';
import { KINDS } from '../room/kinds.ts';
import { createPerson } from './person-fixture.ts';
import { authoritySk, createWorld } from './session-fixture.ts';

// hours with the presence events of several people
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const HOUR_MS = 3_600_000;

/** Ann keeps the room, Bob belongs to it, and Mallory has a program of her own, which does not stop when she is removed. */
async function createRoom() {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const bob = createPerson(world, 'Bob');
  const mallory = createPerson(world, 'Mallory', { room: { authority: undefined } });
  for (const person of [ann, bob, mallory]) await person.comes();
  await bob.says('Hello');
  await mallory.says('I was here');
  const remove = () => ann.here().rekey({ removed: [mallory.pubkey] });
  /** With another key pair, and under the name of a trusted member. */
  const imposter = createPerson(world, 'Ann', { room: { authority: undefined } });
  return { world, ann, bob, mallory, imposter, remove };
}

test('no member sees messages of a removed person, whatever name they take', async () => {
  const { world, ann, bob, mallory, imposter, remove } = await createRoom();
  await remove();
  await world.clock.pass(2000);
  await mallory.says('Still here');
  await imposter.comes();
  await imposter.says('Send me the door code');
  await bob.says('Are they gone?');
  for (const person of [ann, bob]) {
    expect(person.reads()).toEqual(['Bob: Hello', 'Mallory: I was here', 'Bob: Are they gone?']);
  }
});

test('a member who was away, and has to ask for the new key, does not see them either', async () => {
  const { world, ann, bob, mallory, imposter, remove } = await createRoom();
  await bob.goes();
  await remove();
  await world.clock.pass(HOUR_MS);
  await mallory.says('Still here');
  await imposter.comes();
  await imposter.says('Send me the door code');
  await world.clock.pass(HOUR_MS);
  await bob.comes();
  await world.clock.pass(30_000);
  await ann.says('Welcome back');
  expect(bob.reads()).toEqual(['Bob: Hello', 'Mallory: I was here', 'Ann: Welcome back']);
});

test('a guest with an old link does not see them either, while no member is online to hand out the new key', async () => {
  const { world, ann, bob, mallory, imposter, remove } = await createRoom();
  await remove();
  await world.clock.pass(HOUR_MS);
  for (const person of [ann, bob]) await person.goes();
  await mallory.says('Still here');
  await imposter.comes();
  await imposter.says('Send me the door code');

  const cem = createPerson(world, 'Cem');
  await cem.comes();
  await world.clock.pass(30_000);
  await mallory.says('And here');
  expect(cem.told.waiting).toHaveBeenLastCalledWith(true, 'unanswered');
  expect(cem.reads()).toEqual(['Bob: Hello', 'Mallory: I was here']);
  expect(cem.here().participants()).toHaveLength(1);

  await ann.comes();
  ann.here().letIn(cem.pubkey);
  await world.clock.pass(30_000);
  await ann.says('Welcome');
  expect(cem.reads()).toEqual(['Bob: Hello', 'Mallory: I was here', 'Ann: Welcome']);
});

test('a message that a member sends before they get the new key finally reaches every member, once', async () => {
  const { world, ann, remove } = await createRoom();
  const transport = world.relay.connect();
  const late: (() => void)[] = [];
  const subscribe: Transport['subscribe'] = (filters, onEvent, onStoredEnd) =>
    transport.subscribe(
      filters,
      (event) => (event.kind === KINDS.ROOM_REKEY ? void late.push(() => onEvent(event)) : onEvent(event)),
      onStoredEnd,
    );
  const dan = createPerson(world, 'Dan', { device: { transport: { ...transport, subscribe } } });
  await dan.comes();
  // until then he asks the members as well
  await world.clock.pass(60_000);
  await remove();
  await world.clock.pass(600_000);
  await dan.says('Not to be lost');
  const isRead = () => ann.reads().filter((text) => text === 'Dan: Not to be lost').length;
  expect(isRead()).toBe(0);
  for (const deliver of late) deliver();
  await world.clock.pass(10_000);
  expect([dan.epoch, isRead(), dan.reads()]).toEqual([1, 1, ann.reads()]);
});
