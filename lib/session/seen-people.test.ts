import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { nowSeconds } from '../flow/clock.ts';
import { createIntruder, firstKeys } from './intruder-fixture.ts';
import { resumeEpochs } from './kept-epochs.ts';
import { createPerson } from './person-fixture.ts';
import { createSeenPeople, MOST_SEEN } from './seen-people.ts';
import { authoritySk, createWorld, secret } from './session-fixture.ts';
import type { KeptPeople } from './session-options.ts';

const DAY_MS = 86_400_000;

test('the keeper knows members who only read on the next day, and they get the key when another member is removed', async () => {
  const world = createWorld();
  const tom = createPerson(world, 'Tom', { room: { authoritySk } });
  const [lena, paul, mira] = ['Lena', 'Paul', 'Mira'].map((name) => createPerson(world, name)) as [
    typeof tom,
    typeof tom,
    typeof tom,
  ];
  for (const person of [tom, lena, paul]) await person.comes();
  await tom.says('Chapter 4 for Thursday');
  for (const person of [lena, paul, tom]) await person.goes();

  // Mira comes while the keeper is away, and only her receipt tells of her
  await mira.comes();
  const { chat } = mira.here();
  await chat.receipts.confirm([chat.messages()[0]?.id ?? ''], nowSeconds(world.clock), 0);
  await mira.goes();
  await world.clock.pass(DAY_MS);
  // their programs run, but the room is not open there
  for (const person of [lena, mira]) person.watches();
  await tom.comes();
  tom.here().chat.receipts.follow(0, () => {});
  await world.clock.pass(1000);

  const readers = [lena, paul, mira].map(({ pubkey }) => pubkey);
  expect(tom.here().nextMembers()).toEqual([tom.pubkey, ...readers].sort());
  expect(tom.here().seenPeople()).toContainEqual({ participant: lena.pubkey, name: 'Lena' });
  await tom.here().rekey({ removed: [paul.pubkey] });
  await world.clock.pass(1000);
  expect([lena.epoch, mira.epoch]).toEqual([1, 1]);
  await paul.comes();
  expect(paul.told.removed).toHaveBeenCalledOnce();
});

test('a removed member cannot fill the keeper’s list of people with made-up ones', async () => {
  const world = createWorld();
  const tom = createPerson(world, 'Tom', { room: { authoritySk } });
  const mallory = await createIntruder(world);
  await tom.comes();
  const { chat } = tom.here();
  chat.receipts.follow(0, () => {});
  await mallory.appears();
  await tom.says('Chapter 4 for Thursday');
  await tom.here().rekey({ removed: [mallory.pubkey] });
  const before = tom.here().seenPeople();

  const madeUp = await createIntruder(world, firstKeys());
  await madeUp.confirms(chat.messages()[0]?.id ?? '');
  await world.clock.pass(1000);
  expect(tom.here().seenPeople()).toEqual(before);
});

test('a guest who only reads is known on later visits by the name that they gave then', async () => {
  const world = createWorld();
  const lena = createPerson(world, 'Lena');
  await lena.comes();
  await lena.goes();
  await lena.comes();
  expect(lena.here().seenPeople()).toEqual([{ participant: lena.pubkey, name: 'Lena' }]);
});

/** What the windows of a device keep of a room. */
type Kept = { people?: KeptPeople | undefined };

/** Follows who is seen in a room, as a window does that continues from what was kept on earlier visits. */
function look(record: Kept) {
  const clock = createFakeClock();
  const known = resumeEpochs({ secret }, 'a0'.repeat(32), () => {});
  const people = createSeenPeople(clock, {
    kept: () => record.people,
    known,
    directory: undefined,
    keepsRoom: true,
    isBlocked: () => false,
    keep(now) {
      record.people = now;
    },
  });
  return {
    known,
    sees: (participant: string, name: string, at: number) => people.saw({ participant, name, at }, true),
    names: () => people.named().map(({ name }) => name),
    closes: people.close,
  };
}

const keyOf = (index: number) => index.toString(16).padStart(64, '0');

test('made-up people by the thousand displace no member who came before them or comes after them', () => {
  const record: Kept = {};
  const [first, other] = [look(record), look(record)];
  first.sees(keyOf(1), 'Lena', 1);
  for (let index = 0; index < 5000; index++) {
    first.sees(keyOf(10_000 + index), 'Nobody', 2);
    other.sees(keyOf(20_000 + index), 'Nobody', 2);
  }
  first.sees(keyOf(2), 'Mira', 3);
  for (const window of [other, first]) window.closes();
  expect(record.people?.people).toHaveLength(MOST_SEEN);

  const members = look(record).known.rivals.nextMembers();
  expect(members).toContain(keyOf(1));
  expect(members).toContain(keyOf(2));
});

test('a person keeps the name that they gave last, and gets no key for having used an earlier one', () => {
  const record: Kept = {};
  const first = look(record);
  first.sees(keyOf(1), 'Lena', 20);
  first.sees(keyOf(1), 'Marlene', 30);
  first.sees(keyOf(1), 'Marlene', 50);
  // the archive gives earlier messages later
  first.sees(keyOf(1), 'Leni', 10);
  first.sees(keyOf(1), 'Lena', 40);
  first.closes();
  expect(look(record).names()).toEqual(['Marlene']);
  expect(look(record).known.rivals.nextMembers()).toContain(keyOf(1));

  const later = look({ people: record.people && { ...record.people, keyId: 'ee'.repeat(32) } });
  expect(later.names()).toEqual(['Marlene']);
  expect(later.known.rivals.nextMembers()).not.toContain(keyOf(1));
});

test('two windows of a device lose none of the people whom only one of them has seen', () => {
  const record: Kept = {};
  const [first, other] = [look(record), look(record)];
  first.sees(keyOf(1), 'Lena', 1);
  other.sees(keyOf(2), 'Mira', 2);
  for (const window of [first, other]) window.closes();
  expect(look(record).known.rivals.nextMembers()).toEqual(expect.arrayContaining([keyOf(1), keyOf(2)]));
});

test('a member who was removed is known by their name on later visits, and gets no key', () => {
  const record: Kept = {};
  const first = look(record);
  first.sees(keyOf(1), 'Paul', 1);
  first.known.membership.remove([keyOf(1)]);
  first.closes();
  expect(look(record).names()).toEqual(['Paul']);
  expect(look(record).known.rivals.nextMembers()).not.toContain(keyOf(1));
});
