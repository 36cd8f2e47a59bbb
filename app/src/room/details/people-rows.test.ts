import { expect, test } from 'vitest';
import { createPerson, type Person } from '../../../../lib/session/person-fixture.ts';
import { authoritySk, createWorld } from '../../../../lib/session/session-fixture.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import { leftBehind, peopleRows, warningsBeforeRemoval } from './people-rows.ts';

test('a member who would get the next key can be removed, also when they came for a second and said nothing', async () => {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const [ben, eve] = [createPerson(world, 'Ben'), createPerson(world, 'Eve')];
  for (const person of [ann, ben, eve]) await person.comes();
  await ben.says('Hello');
  for (const person of [ben, eve]) await person.goes();
  await world.clock.pass(3_600_000);

  const nobody = { isAdmin: false, keeper: null };
  const rows = () =>
    peopleRows(ann.here(), nobody).map(({ name, notes, canBeRemoved }) => [name, ...notes, canBeRemoved]);
  expect(rows()[0]).toEqual(['Ann', 'You', false]);
  expect(rows().slice(1).sort()).toEqual([
    ['Ben', 'Not here now', true],
    ['Eve', 'Not here now', true],
  ]);
  expect(peopleRows(ann.here(), nobody, ben.pubkey).map(({ name }) => name)).toEqual(['Ann', 'Eve']);
  await ann.goes();
  await ann.comes();
  expect(rows().slice(1).sort()).toEqual([
    ['Ben', 'Not here now', true],
    ['Eve', 'Not here now', true],
  ]);

  const [fay, gus] = ['fa', 'ba'].map((byte) => byte.repeat(32)) as [string, string];
  const before = [ann.pubkey, ben.pubkey, eve.pubkey, gus].map((participant) => ({ participant, name: null }));
  const missing = (guest?: string) => leftBehind(ann.here(), [...before, { participant: fay, name: 'Fay' }], guest);
  expect(missing()).toEqual([shortNpub(gus), 'Fay']);
  expect(missing(gus)).toEqual(['Fay']);
  await ann.here().rekey({ removed: [eve.pubkey, gus] });
  expect(missing()).toEqual(['Fay']);
  expect(rows()).toEqual([
    ['Ann', 'You', false],
    ['Ben', 'Not here now', true],
  ]);
});

test('people are found by their names, and those who are here before the others', async () => {
  const world = createWorld();
  const [max, ...others] = ['Max', 'Gus', 'eve', 'Ben', 'Fay', 'Ann', 'Cem', 'Dan'].map((name) =>
    createPerson(world, name),
  ) as [Person, ...Person[]];
  for (const person of [max, ...others]) await person.comes();
  for (const person of others.slice(0, 3)) await person.goes();
  const rows = peopleRows(max.here(), { isAdmin: false, keeper: null });
  expect(rows.map(({ name }) => name)).toEqual(['Max', 'Ann', 'Cem', 'Dan', 'Fay', 'Ben', 'eve', 'Gus']);
});

test('a keeper hears before a removal who may be the same person, also after a restart of their program', async () => {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const [guest, ben] = [createPerson(world, 'Ben'), createPerson(world, 'Ben')];
  const warnings = () => {
    const rows = peopleRows(ann.here(), { isAdmin: false, keeper: null });
    const row = rows.find(({ participant }) => participant === ben.pubkey);
    return row && warningsBeforeRemoval(row, rows);
  };
  await ann.comes();
  await ben.comes();
  expect(warnings()).toEqual([]);

  // in a room that asks, a member has let each of the two in
  ann.here().letIn(guest.pubkey);
  await guest.comes();
  await guest.goes();
  const namesake = `Ben (${shortNpub(guest.pubkey)}) stays in the room. If that is the same person, remove them as well.`;
  expect(warnings()).toEqual([namesake]);
  await ann.goes();
  await ann.comes();
  expect(warnings()).toEqual([namesake]);

  const earlier = createPerson(world, 'Benny');
  await earlier.comes();
  await earlier.goes();
  const otherNames = 'If this person has been here under another name too, remove them under that name as well.';
  expect(warnings()).toEqual([namesake, otherNames]);
  await ann.here().rekey({ removed: [guest.pubkey] });
  expect(warnings()).toEqual([otherNames]);
});

test('an admin can ask the keeper to remove each member but the keeper, and hears the same before', async () => {
  const world = createWorld();
  const [kim, ada, max, earlier] = ['Kim', 'Ada', 'Max', 'Max'].map((name) => createPerson(world, name)) as [
    Person,
    Person,
    Person,
    Person,
  ];
  for (const person of [kim, ada, max, earlier]) await person.comes();
  await earlier.goes();
  const offered = (isAdmin: boolean) => {
    const rows = peopleRows(ada.here(), { isAdmin, keeper: kim.pubkey });
    const theirs = rows.filter(({ canBeManaged }) => canBeManaged);
    return theirs.map((row) => [row.participant, row.isHere, warningsBeforeRemoval(row, rows)]);
  };
  const warningOf = ({ pubkey }: Person) =>
    `Max (${shortNpub(pubkey)}) stays in the room. If that is the same person, remove them as well.`;
  expect(offered(true)).toEqual([
    [max.pubkey, true, [warningOf(earlier)]],
    [earlier.pubkey, false, [warningOf(max)]],
  ]);
  expect(offered(false)).toEqual([]);
});

test('a guest who looked in under a member’s name puts a key beside that name only where the reader decides about people', async () => {
  const world = createWorld();
  const ann = createPerson(world, 'Ann', { room: { authoritySk } });
  const [guest, ben] = [createPerson(world, 'Ben'), createPerson(world, 'Ben')];
  for (const person of [ann, guest]) await person.comes();
  await guest.goes();
  await ben.comes();
  const told = [ben, guest].map(({ pubkey }) => `Ben (${shortNpub(pubkey)})`);
  const called = () => [ben, guest].map(({ pubkey }) => labelsInRoom(ann.here())(pubkey));
  expect(called()).toEqual(['Ben', told[1]]);
  expect(peopleRows(ann.here(), { isAdmin: false, keeper: null }).map(({ name }) => name)).toEqual(['Ann', ...told]);

  await guest.comes();
  await guest.says('Hello');
  await guest.goes();
  expect(called()).toEqual(told);
});
