import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { nowSeconds } from '../flow/clock.ts';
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

/** Follows who is seen in a room, as a device does that continues from what it kept on its last visit. */
function look(kept?: KeptPeople) {
  const clock = createFakeClock();
  const known = resumeEpochs({ secret }, 'a0'.repeat(32), () => {});
  let latest = kept;
  const people = createSeenPeople(clock, {
    kept,
    known,
    directory: undefined,
    keepsRoom: true,
    isBlocked: () => false,
    keep(now) {
      latest = now;
    },
  });
  return {
    known,
    sees: (participant: string, name: string, at: number) => people.saw({ participant, name, at }, true),
    names: () => people.named().map(({ name }) => name),
    closes(): KeptPeople | undefined {
      people.close();
      return latest;
    },
  };
}

const keyOf = (index: number) => index.toString(16).padStart(64, '0');

test('made-up people by the thousand displace no member who came before them or comes after them', () => {
  const first = look();
  first.sees(keyOf(1), 'Lena', 1);
  for (let index = 0; index < 5000; index++) first.sees(keyOf(100 + index), 'Nobody', 2);
  first.sees(keyOf(2), 'Mira', 3);
  const kept = first.closes();
  expect(kept?.people).toHaveLength(MOST_SEEN);

  const members = look(kept).known.rivals.nextMembers();
  expect(members).toContain(keyOf(1));
  expect(members).toContain(keyOf(2));
});

test('a person keeps the name that they gave last, and gets no key for having used an earlier one', () => {
  const first = look();
  first.sees(keyOf(1), 'Lena', 20);
  first.sees(keyOf(1), 'Marlene', 30);
  // the archive gives earlier messages later
  first.sees(keyOf(1), 'Leni', 10);
  const kept = first.closes();
  expect(look(kept).names()).toEqual(['Marlene']);
  expect(look(kept).known.rivals.nextMembers()).toContain(keyOf(1));

  const later = look(kept && { ...kept, keyId: 'ee'.repeat(32) });
  expect(later.names()).toEqual(['Marlene']);
  expect(later.known.rivals.nextMembers()).not.toContain(keyOf(1));
});
