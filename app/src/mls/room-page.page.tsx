import { render } from 'preact';
import { expect, test } from 'vitest';
import { utf8 } from '../../../lib/crypto/bytes.ts';
import type { RoomView } from '../../../lib/mls/rooms/read.ts';
import { lookOf } from '../../../lib/room/name-look.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { GroupsModel } from './groups-model.ts';
import { RoomPage } from './room-page.tsx';

const [ANN, BEN, MALLORY, STRANGER, GONE] = ['a', 'b', 'c', 'd', 'e'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
];

/** The messages and the members of a group as the page shows them, with the names by which the reader knows people. */
function show(people: readonly string[], names: Readonly<Record<string, string>>, state: Partial<RoomView> = {}) {
  const members = people.map((identity) => ({
    leafId: identity,
    identity,
    device: identity,
    homeBox: BEN,
    bindingExpiresAt: 1,
    own: false,
    pending: false,
  }));
  const history = [...people, GONE].map((author) => ({
    id: author,
    leaf: author,
    author: author === GONE ? null : author,
    direction: 'received' as const,
    epoch: 1n,
    body: utf8('<b>hello</b>'),
  }));
  const phase = { type: 'Active' } as const;
  const room: Partial<RoomView> = {
    session: BEN,
    phase,
    members,
    history,
    adminRoles: null,
    hasOtherAdmin: true,
    ...state,
  };
  const model: Partial<GroupsModel> = { isBusy: false, rooms: [], routes: [] };
  const nameOf = (pubkey: string) => names[pubkey] ?? null;
  const known = () => ({
    nameOf,
    isOfAnother: (seen: string, pubkey: string) => pubkey !== ANN && seen === lookOf('Ann').seen,
  });
  const inRooms = { known, has: () => false, onChange: () => () => {}, opened: Promise.resolve() };
  const page = document.createElement('div');
  render(<RoomPage model={model as GroupsModel} room={room as RoomView} known={{ nameOf, inRooms }} />, page);
  const rowsOf = (list: string) => [...page.querySelectorAll(`[aria-label="${list}"] li`)];
  return {
    said: rowsOf('Messages').map((each) => [...each.children].map(({ textContent }) => textContent)),
    hint: page.querySelector('.hint')?.textContent,
    hints: [...page.querySelectorAll('.hint')].map(({ textContent }) => textContent).join(' '),
    members: rowsOf('Members').map((each) => each.textContent),
  };
}

test('members have the names by which the reader knows them, and everything that they write is text', () => {
  const { said, members } = show([BEN, STRANGER], { [BEN]: '<i>Ben</i>' });
  expect(said).toEqual([
    ['<b>hello</b>', '<i>Ben</i>'],
    ['<b>hello</b>', shortNpub(STRANGER)],
    ['<b>hello</b>', 'Device eeeeeeeeeeee…'],
  ]);
  expect(members).toEqual([
    `<i>Ben</i>${shortNpub(BEN)} · Device bbbbbbbbbbbb…`,
    `${shortNpub(STRANGER)}Device dddddddddddd…`,
  ]);
});

test('a member who calls herself like another person whom the reader knows, or “You”, is shown with her key', () => {
  for (const name of ['Ann', 'Аnn', 'You', 'Ben']) {
    const { said, members } = show([MALLORY, BEN], { [BEN]: 'Ben', [MALLORY]: name });
    expect(said[0]?.[1]).toBe(`${name} (${shortNpub(MALLORY)})`);
    expect(members[0]).toBe(`${name} (${shortNpub(MALLORY)})Device cccccccccccc…`);
  }
});

test('a guest whose invitation has run out reads that another one helps, and the inviter reads how to go on', () => {
  const phase = { type: 'PendingJoin' } as const;
  expect(show([], {}, { phase, isInvitationOver: false }).hint).toContain('still pending');
  expect(show([], {}, { phase, isInvitationOver: true }).hint).toContain('ask for another invitation');
  const member = { leafId: BEN, identity: BEN, device: BEN, homeBox: BEN, bindingExpiresAt: 1, own: false };
  const { members } = show([], {}, { members: [{ ...member, pending: true }], missedGuests: [BEN] });
  expect(members[0]).toContain('Has not come in');
  expect(members[0]).not.toContain('not told yet');
});

test('a member whose device can’t go on in a group reads who can help', () => {
  const hintFor = (reason: 'Gap' | 'DetectedClone' | 'Installation') =>
    show([BEN], {}, { phase: { type: 'NeedsRecovery', reason } }).hint;
  const again = 'ask an admin to remove this device from the group and to invite it again.';
  for (const reason of ['Gap', 'DetectedClone'] as const) expect(hintFor(reason)).toContain(again);
  expect(hintFor('Installation')).toContain('Ask its keeper to restore');
});

test('a member reads whose change may have split the group, whom it may have lost, and who can help', () => {
  const people = [BEN, MALLORY, STRANGER, GONE, ANN];
  const names = { [BEN]: 'Ben', [MALLORY]: 'Ben', [STRANGER]: 'Cem', [GONE]: 'Dan', [ANN]: 'Eve' };
  const hintFor = (possibleSplit: RoomView['possibleSplit'], hasOtherAdmin = true) =>
    show(people, names, { possibleSplit, hasOtherAdmin }).hint;
  const split = { by: MALLORY, unheard: [STRANGER, GONE] };
  expect(hintFor(split)).toContain(`a change by Ben (${shortNpub(MALLORY)}) that this device has not`);
  expect(hintFor(split)).toContain('Not heard since: Cem, Dan. If');
  expect(hintFor(split)).toContain('ask an admin to remove this device and to invite it again');
  expect(hintFor({ by: null, unheard: people })).toMatch(/a change by a former member .*, Cem and 2 more\./);
  // the only admin can still let the others in again
  expect(hintFor(split, false)).toContain('remove them and invite them again');
});

test('a member is not told to ask an admin where this device was the only one, and a group with one admin says so before', () => {
  const phase = { type: 'NeedsRecovery', reason: 'Gap' } as const;
  const { hint } = show([BEN, MALLORY], {}, { phase, hasOtherAdmin: false });
  expect(hint).toContain('create a new group');
  expect(hint).not.toContain('ask an admin');
  const rolesOf = (adminLeafIds: readonly string[]) => ({ adminLeafIds }) as RoomView['adminRoles'];
  const hintsWith = (...admins: string[]) => show([BEN, MALLORY], {}, { adminRoles: rolesOf(admins) }).hints;
  expect(hintsWith(BEN)).toContain('Only one device of this group is an admin.');
  expect(hintsWith(BEN, MALLORY)).not.toContain('Only one device');
});
