/*
 * Plays out who gets a room's key from a keeper who has the room open, who only watches it, or
 * whose window has no seat at the desk. createRoom puts Ann, Ben and the intruder Cem into one
 * world with a shared relay and clock. The tests move that clock by hand, because requests, delays
 * and answers run on it. They then compare epochs, messages read, and the events on the relay that
 * Ann's keys have signed.
 */
import { expect, test, vi } from 'vitest';
import { createLateLine } from '../../../testing/late-line.ts';
import { generateDeviceKeys, localIdentity } from '../../room/credentials/local-identity.ts';
import { KINDS } from '../../room/kinds.ts';
import { createIntruder } from '../intruder-fixture.ts';
import { createPerson } from '../person-fixture.ts';
import { authority, authoritySk, createWorld } from '../session-fixture.ts';
import { type Desk, ONLY_DESK } from './desk.ts';

// Vitest lifts these calls above the imports, so the fixtures get the quick crypto as well.
vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

/** Ann keeps the room. Ben is there with his phone, and has a laptop that no member has seen. */
async function createRoom(desk: Desk = ONLY_DESK) {
  const world = createWorld();
  // Both of Ben's devices share this identity, so the laptop belongs to a member although its
  // device is new to the others.
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const ann = createPerson(world, 'Ann', { room: { authoritySk, desk } });
  const phone = createPerson(world, 'Ben', { person: { identity } });
  const laptop = createPerson(world, 'Ben', { person: { identity } });
  const cem = await createIntruder(world);
  for (const person of [ann, phone]) await person.comes();
  await cem.appears();
  await world.clock.pass(1000);
  /** The events that Ann's program signs for the room, or for her. */
  const saidBy = (...keys: readonly string[]) => world.relay.events.filter(({ pubkey }) => keys.includes(pubkey));
  return { world, ann, phone, laptop, cem, saidBy };
}

test('a member who was away gets the key while its keeper looks at another room, and no one else notices her', async () => {
  const { world, ann, phone, laptop, cem, saidBy } = await createRoom();
  // Taken while she has the room open, for the counts after she has left.
  const { device } = ann.here();
  await ann.here().rekey({ removed: [cem.pubkey] });
  await ann.says('The door code is 4711');
  await phone.goes();
  await ann.goes();
  const before = saidBy(authority, device).length;
  ann.watches();
  await world.clock.pass(5000);
  const stranger = await createIntruder(world);
  for (const outsider of [cem, stranger]) {
    // Not awaited yet, because the answer needs the clock to move. 30 seconds are ample for a
    // watching keeper's delay of 2 to 4 seconds.
    const answer = outsider.asks();
    await world.clock.pass(30_000);
    expect(await answer).toBe(false);
  }
  // Even a signed refusal would show outsiders that a keeper is there, so nothing at all may be
  // added.
  expect(saidBy(authority, device)).toHaveLength(before);

  await laptop.comes();
  await world.clock.pass(10_000);
  expect([laptop.epoch, laptop.reads()]).toEqual([1, ['Ann: The door code is 4711']]);
  expect(
    new Set(
      saidBy(authority, device)
        .slice(before)
        .map(({ kind }) => kind),
    ),
  ).toEqual(new Set([KINDS.EPOCH_GRANT]));
  ann.looksAway();
});

test('a removed member gets no key from a list of rooms that does not know of the removal yet', async () => {
  const { world, ann, phone, cem } = await createRoom();
  const line = createLateLine(world.relay.connect());
  const laptop = createPerson(world, 'Ann', { room: { authoritySk }, device: { transport: line } });
  await laptop.comes();
  // he was away, and has no copy of this one
  await ann.here().rekey({ scheduled: true });
  await laptop.goes();
  laptop.watches();
  await world.clock.pass(5000);
  // Set only after the scheduled rekey has passed, so that the removal alone is held back from the
  // laptop.
  line.keepBack(({ kind }) => kind === KINDS.ROOM_REKEY);
  await ann.here().rekey({ removed: [cem.pubkey] });
  // With these two gone, the laptop is the one left to answer Cem.
  for (const person of [phone, ann]) await person.goes();
  line.forget();
  const answer = cem.asks();
  await world.clock.pass(30_000);
  // Two rekeys make epoch 2. The laptop gets there because a request makes a watching keeper ask
  // the relay again before it passes the request on.
  expect([await answer, laptop.epoch]).toEqual([false, 2]);
  laptop.looksAway();
});

test('a person who only has the link gets no key from the list of rooms, also without any removal', async () => {
  const { world, ann, phone } = await createRoom();
  await ann.here().rekey({ scheduled: true });
  for (const person of [phone, ann]) await person.goes();
  const stranger = await createIntruder(world);
  const asks = async () => {
    const answer = stranger.asks();
    await world.clock.pass(30_000);
    return answer;
  };
  ann.watches();
  await world.clock.pass(5000);
  expect(await asks()).toBe(false);
  await ann.comes();
  // The same stranger succeeds once the room is open, so the refusal came from the watching:
  // keepWatchedRoom passes no ask, and its host answers members only.
  expect(await asks()).toBe(true);
});

test('a window that removes a member leaves the answers to the one at the desk', async () => {
  // Will hold the function that keepRoom hands to the desk, so that the test decides when this
  // window sits down.
  let sit = () => () => {};
  const { world, ann, cem, saidBy } = await createRoom({
    take(begin) {
      sit = begin;
      return () => {};
    },
  });
  await ann.here().rekey({ removed: [cem.pubkey] });
  const isAnswered = async () => {
    const before = saidBy(authority).length;
    // A new intruder each time, so that no earlier request plays a part. His own result is
    // dropped, since a new event by the authority is the sign of an answer.
    void (await createIntruder(world)).asks();
    await world.clock.pass(35_000);
    return saidBy(authority).length > before;
  };
  expect(await isAnswered()).toBe(false);
  // Sitting down opens the host that answers requests, and standing up closes it. The rekey above
  // needed no seat.
  const standUp = sit();
  expect(await isAnswered()).toBe(true);
  standUp();
  expect(await isAnswered()).toBe(false);
});
