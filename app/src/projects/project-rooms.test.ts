/*
 * Checks which rooms projects may share, whom they are shown to, what a link is called at the
 * door, and how the list names projects that are called the same. Links are really encoded, since
 * the rules read the policy and the invitation out of them, while the projects are reduced to the
 * fields that these functions need.
 */
import { expect, it } from 'vitest';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { projectFilterChips } from '../rooms/list/project-filter.ts';
import type { ProjectView } from './directory/project-view.ts';
import { mayBeShared, projectRoomForLink, roomsOfProjects } from './project-rooms.ts';

/**
 * Two hex digits 32 times make 64, the length of a public key in hex.
 */
const [ANN, BEN, ROOM, OTHER] = ['a1', 'b2', 'c3', 'd4'].map((digits) => digits.repeat(32)) as [
  string,
  string,
  string,
  string,
];

/**
 * The same byte gives the same bearer, so it decides whether two links open the same room. Without
 * `members` there is no policy, and the link is for anybody.
 */
const linkTo = (byte: number, members?: readonly string[]) =>
  encodeRoomLink('https://quendle.example/j/', {
    invitation: { bearer: new Uint8Array(32).fill(byte), inviter: ANN, persistent: true },
    relays: ['wss://relay.example/'],
    iceUrls: [],
    policy: members ? { tier: 'open', members } : null,
  });

const projectWith = (name: string, rooms: readonly (readonly [room: string, link: string])[], joined = true) =>
  ({
    key: `${ANN}:${name}`,
    owner: ANN,
    joined,
    logo: null,
    definition: { name, archived: false, rooms: rooms.map(([room, link]) => ({ room, name: 'Beds', link })) },
  }) as unknown as ProjectView;

it('shares no chat of a few people, and shows one only to those', () => {
  expect([linkTo(1), linkTo(1, [ANN, BEN])].map(mayBeShared)).toEqual([true, false]);
  const project = projectWith('Garden', [
    [ROOM, linkTo(1)],
    [OTHER, linkTo(2, [ANN])],
  ]);
  const seen = (account: string) => roomsOfProjects([project], account).map(({ room }) => room);
  // The second link names Ann alone, so Ben gets only the first room.
  expect([seen(ANN), seen(BEN)]).toEqual([[ROOM, OTHER], [ROOM]]);
  // Not even the owner gets rooms from a project that is not joined.
  expect(roomsOfProjects([projectWith('Garden', [[ROOM, linkTo(1)]], false)], ANN)).toEqual([]);
});

it('names the room at its door where one project has it, and not where they disagree', () => {
  const garden = projectWith('Garden', [[ROOM, linkTo(1)]]);
  const find = (projects: readonly ProjectView[], roomId?: string) =>
    projectRoomForLink(linkTo(1), roomsOfProjects(projects, BEN), roomId);
  expect(find([garden])).toEqual({ room: ROOM, name: 'Beds', projectName: 'Garden', image: null });
  expect(find([garden], OTHER)).toBeNull();
  // Both projects carry the same link but name different rooms for it, so neither is believed.
  expect(find([garden, projectWith('Trap', [[OTHER, linkTo(1)]])])).toBeNull();
  expect(projectRoomForLink('https://quendle.example/j/', roomsOfProjects([garden], BEN))).toBeNull();
});

it('tells projects of the same name apart in the list', () => {
  const project = (key: string, name: string, isOwn: boolean) => ({
    key,
    name,
    isOwn,
    owner: BEN,
    rooms: new Set([ROOM]),
  });
  // Both gardens have the same owner, so the npub alone would not be enough: the end of the key is
  // added. Choir is the only one of its name and stays as it is.
  const all = [project('1', 'Garden', true), project('222222', 'Garden', false), project('3', 'Choir', false)];
  const names = projectFilterChips([{ roomId: ROOM }], all).map(({ name }) => name);
  expect(names).toEqual(['Choir', expect.stringMatching(/^Garden · npub1.* 222222$/), 'Garden · Yours']);
  expect(projectFilterChips([{ roomId: OTHER }], all)).toEqual([]);
});
