import { expect, test } from 'vitest';
import { lookOf } from '../../../../lib/room/name-look.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { ProjectView } from '../directory/project-view.ts';
import { labelMembers, projectLine } from './project-words.ts';

const [BEN, ANN, STRANGER] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

/** Ben follows Ann. */
const nameOf = (pubkey: string) => (pubkey === ANN ? 'Ann' : null);
const known = {
  nameOf,
  inRooms: {
    known: () => ({
      nameOf,
      isOfAnother: (seen: string, pubkey: string) => pubkey !== ANN && seen === lookOf('Ann').seen,
    }),
  },
} as unknown as Parameters<typeof labelMembers>[1];

test.each([
  ['the friend herself, whatever she calls herself there', ANN, 'Annie', 'Ann'],
  ['a stranger with a name of their own', STRANGER, 'Finn', 'Finn'],
  ['a stranger who bears the name of a friend', STRANGER, 'Ann', `Ann (${shortNpub(STRANGER)})`],
  ['a stranger who imitates that name with other letters', STRANGER, 'Аnn', `Аnn (${shortNpub(STRANGER)})`],
  ['a stranger who bears the reader’s name', STRANGER, 'Ben', `Ben (${shortNpub(STRANGER)})`],
  ['a stranger without a name', STRANGER, undefined, shortNpub(STRANGER)],
])('a project says who shares it: %s', (_, owner, called, shown) => {
  const members = [
    { pubkey: owner, ...(called && { name: called }) },
    { pubkey: BEN, name: 'Ben' },
  ].map((member) => ({ ...member, kind: 'person', epoch: 1 }) as const);
  const project = {
    owner,
    definition: { name: 'Garden', members, rooms: [], archived: false },
  } as unknown as ProjectView;
  const line = projectLine(project, BEN, labelMembers(members, known));
  expect(line).toBe(`Shared by ${shown} · 2 people · 0 rooms`);
});
