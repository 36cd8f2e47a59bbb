import { expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { KINDS, ROOM_EVENT_KINDS } from '../room/kinds.ts';
import { answerAll } from './intruder-fixture.ts';
import { createPerson } from './person-fixture.ts';
import { authoritySk, createWorld, type World } from './session-fixture.ts';

// hours with the presence events of several people
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const HOUR_MS = 3_600_000;
const mallory = 'bb'.repeat(32);

/** Ann keeps the room. */
async function createRoom({ keysByHand = false, isBlocked = false } = {}) {
  const world = createWorld();
  const unknownAsking = vi.fn();
  const person = (name: string, room = {}) =>
    createPerson(world, name, {
      room: { keysByHand, ...room },
      device: { archive: createMemoryArchive(), random: () => 0.9 },
      person: { blocked: { has: () => isBlocked && name === 'Ann', onChange: () => () => {} } },
      on: { unknownAsking },
    });
  const [ann, bob, cat] = [person('Ann', { authoritySk }), person('Bob'), person('Cat')];
  for (const each of [ann, bob, cat]) await each.comes();
  return { world, ann, bob, cat, person, unknownAsking };
}

function loseRekeys({ relay }: World): void {
  for (const { id, kind } of [...relay.events]) if (kind === KINDS.ROOM_REKEY) relay.lose(id);
}

test.each([
  { who: 'a member who is away', isBlocked: false },
  { who: 'a blocked member who is away, and must not notice the blocking,', isBlocked: true },
])('$who gets the new key with the change, and does not have to ask for it later', async ({ isBlocked }) => {
  const { world, ann, bob, cat } = await createRoom({ isBlocked });
  await bob.says('Good night');
  for (const person of [bob, cat, ann]) await person.goes();
  // she has not met him since, and knows his device only by what he wrote
  await ann.comes();
  await ann.here().rekey({ removed: [mallory] });
  await ann.says('Last words');
  await ann.goes();
  await bob.comes();
  expect(bob.reads()).toEqual(['Bob: Good night', 'Ann: Last words']);
  expect(world.relay.events.filter(({ kind }) => kind === KINDS.EPOCH_REQUEST)).toEqual([]);
});

test('a member who comes every other month gets the new key with the change, too', async () => {
  const { world, ann, bob, cat } = await createRoom();
  for (const person of [bob, cat, ann]) await person.goes();
  await world.clock.sleep(50 * 24 * HOUR_MS);
  await ann.comes();
  await ann.here().rekey({ removed: [mallory] });
  await ann.says('Last words');
  await ann.goes();
  await bob.comes();
  expect(bob.reads()).toEqual(['Ann: Last words']);
});

test('where keys are handed out by hand, only members who are present get one with the change', async () => {
  const { ann, bob, cat } = await createRoom({ keysByHand: true });
  await bob.says('Good night');
  await bob.goes();
  await ann.here().rekey({ removed: [mallory] });
  await ann.says('Only for Cat');
  await bob.comes();
  expect([cat.epoch, bob.epoch]).toEqual([1, 0]);
});

test('a rekey that relays have lost is found by asking the members, and earlier messages are repeated', async () => {
  const { world, ann, bob, cat } = await createRoom();
  await bob.goes();
  await ann.here().rekey({ removed: [mallory] });
  loseRekeys(world);
  await bob.comes();
  await bob.says('The door code is 4711');
  await world.clock.pass(10_000);
  expect(bob.epoch).toBe(1);
  for (const person of [ann, cat]) expect(person.reads()).toEqual(['Bob: The door code is 4711']);

  // this time no member is present who could answer
  await bob.goes();
  await ann.here().rekey({ removed: ['cc'.repeat(32)] });
  loseRekeys(world);
  for (const person of [ann, cat]) await person.goes();
  await bob.comes();
  await world.clock.pass(600_000);
  await bob.says('Anybody?');
  await cat.comes();
  expect([bob.epoch, cat.reads()]).toEqual([1, ['Bob: The door code is 4711']]);
  await world.clock.pass(HOUR_MS);
  expect([bob.epoch, cat.reads().at(-1)]).toEqual([2, 'Bob: Anybody?']);
});

test('a newcomer whom a removed member answers first soon has the key of the others, though relays have lost its change', async () => {
  const { world, ann, bob, cat, person } = await createRoom();
  await ann.here().rekey({ removed: [mallory] });
  await world.clock.pass(1000);
  answerAll(world, bob.kept ?? expect.fail());
  await bob.goes();
  await ann.here().rekey({ removed: [bob.pubkey] });
  await ann.goes();
  loseRekeys(world);
  const dot = person('Dot', { expectedEpoch: 1 });
  cat.here().letIn(dot.pubkey);
  await dot.comes();
  await world.clock.pass(10_000);
  expect(dot.epoch).toBe(2);
});

test('the keeper is not asked to admit a person whom another member has admitted, and who only looks for a newer key', async () => {
  const { world, ann, cat, person, unknownAsking } = await createRoom();
  await ann.here().rekey({ removed: [mallory] });
  const dot = person('Dot');
  cat.here().letIn(dot.pubkey);
  await dot.comes();
  await world.clock.pass(10_000);
  expect(dot.epoch).toBe(1);
  unknownAsking.mockClear();

  const { device } = dot.here();
  const isQuestion = ({ kind, pubkey }: NostrEvent) =>
    kind === ROOM_EVENT_KINDS.MEMBER_EPOCH_REQUEST && pubkey === device;
  const questions = () => world.relay.events.filter(isQuestion).length;
  const counts: number[] = [];
  for (const hours of [1, 24]) {
    const before = questions();
    await dot.goes();
    await world.clock.pass(hours * HOUR_MS);
    await dot.comes();
    await world.clock.pass(60_000);
    counts.push(questions() - before);
  }
  expect(unknownAsking).not.toHaveBeenCalled();
  // older versions would show her request each time
  expect(counts.map((count) => count > 0)).toEqual([false, true]);
});
