import { beforeEach, expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { descriptorOf } from '../../../lib/home-node/home-node-fixture.ts';
import { nodeRoomLink } from '../../../lib/home-node/link.ts';
import { extendDelegation } from '../../../lib/room/invitations/delegation.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../lib/room/invitations/invitation-keys.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import { SealedRecordError } from '../../../lib/storage/seal.ts';
import {
  invitationOwner,
  keepAdmission,
  keepAdmissionInWindow,
  keptAdmission,
  ownInvitations,
  writeInvitationOwner,
} from './kept-admissions.ts';
import { keepRoomName } from './kept-appearance.ts';
import { personInMemory } from './records-fixture.ts';
import { listRoomRecords, loadSavedRoom, nextEnd, writeSavedRoom } from './saved-room.ts';
import {
  clearRoomJoin,
  endSavedRoom,
  forgetSavedRoom,
  markRoomJoined,
  markRoomRead,
  rememberRoom,
  setReadingPlace,
  setRoomKept,
} from './saved-rooms.ts';
import type { PersonStore } from './stores.ts';

const T = 1_767_225_600;
const SECRET = new Uint8Array(32).fill(7);
const { roomId } = deriveRoom(SECRET);
const KEY = `quendle.room.${roomId}`;
const [ANN, BEN, EVE] = ['a1'.repeat(32), 'b2'.repeat(32), 'e3'.repeat(32)] as [string, string, string];

const { invitation, inviterSk } = createRoomInvitation(true);
const common = { relays: ['wss://relay.example/'], iceUrls: [], name: 'Saturday workshop' };
const groupLink = encodeRoomLink('https://quendle.example/j/', { ...common, invitation });
const secretLink = encodeRoomLink('https://quendle.example/j/', { ...common, secret: SECRET });

let store: PersonStore;
beforeEach(() => {
  store = personInMemory();
});
const open = (more = {}) => rememberRoom(store, { roomId, link: groupLink, openedAt: T, ...more });

test('a stored room loses each field that fails, and is absent without its link or time', () => {
  const good = { link: groupLink, openedAt: T, name: ' Saturday\n workshop ', joinedAs: ANN, keep: true };
  const bad = { readAt: 'now', readIds: Array(2049).fill('a'), endsAt: 0.5, destruct: 1, readingPlace: { id: 'a' } };
  store.set(KEY, JSON.stringify({ ...good, ...bad }));
  expect(loadSavedRoom(store, roomId)).toEqual({ roomId, ...good, name: 'Saturday workshop', readAt: 0, readIds: [] });
  for (const text of ['{', '[]', 'null', JSON.stringify({ ...good, link: '' }), JSON.stringify({ link: groupLink })]) {
    store.set(KEY, text);
    expect(loadSavedRoom(store, roomId)).toBeNull();
  }
});

test('the list begins with the room opened last, and one record that cannot be opened hides no other', () => {
  const ids = ['1', '2', '3', '4'].map((digit) => digit.repeat(64));
  for (const [index, id] of ids.entries()) open({ roomId: id, openedAt: T + (index % 3) });
  const damaged: PersonStore = {
    ...store,
    get(key) {
      if (key.endsWith(`${ids[1]}`)) throw new SealedRecordError();
      return store.get(key);
    },
  };
  expect(listRoomRecords(damaged).map((room) => room.roomId)).toEqual([ids[2], ids[0], ids[3]]);
  expect(() => loadSavedRoom(damaged, `${ids[1]}`)).toThrow(SealedRecordError);
});

test('the next end is that of a room which still lives, and never comes without one', () => {
  const ends = [{}, { endsAt: T }, { endsAt: T + 30, endedAt: T - 5 }, { endsAt: T + 60 }, { endsAt: T + 90 }];
  const rooms = ends.map((end) => ({ roomId, link: groupLink, openedAt: T, readAt: 0, readIds: [], ...end }));
  expect([T, T + 60, T + 90].map((now) => nextEnd(rooms, now))).toEqual([T + 60, T + 90, Number.POSITIVE_INFINITY]);
});

test('opening a room again keeps what this device knows of it', () => {
  expect(open({ endsAt: T + 100 })).toMatchObject({ name: 'Saturday workshop', keep: true, startsAt: T, readAt: 0 });
  setRoomKept(store, roomId, false);
  markRoomRead(store, roomId, T + 5, ['a']);
  endSavedRoom(store, roomId, T + 9);
  setRoomKept(store, roomId, false);

  const again = open({ name: 'Sunday', openedAt: T + 50 });
  expect(again).toMatchObject({ name: 'Sunday', keep: false, startsAt: T, endsAt: T + 100, endedAt: T + 9 });
  expect(again).toMatchObject({ openedAt: T + 50, readAt: T + 5, readIds: ['a'] });
  expect(open({ link: secretLink }).endedAt).toBeUndefined();
});

test('a room goes on under the name that its members gave it, whatever its links say', () => {
  open({ name: 'Choir' });
  expect(open().name).toBe('Choir'); // as another device of the account told it
  keepRoomName(store, roomId, { id: 'name', at: T, sentAt: T, name: 'Big choir' });
  for (const more of [{}, { link: secretLink }, { name: 'Choir' }]) expect(open(more).name).toBe('Big choir');
});

test('a pairing link is never kept', () => {
  const link = encodeRoomLink('https://quendle.example/j/', { ...common, invitation, pairingCode: SECRET });
  expect(() => open({ link })).toThrow('a pairing link is single-use and is never kept');
  expect(store.keys()).toEqual([]);
});

test('the read mark only moves on, and gathers the messages of its own second', () => {
  expect(markRoomRead(store, roomId, T)).toBe(false);
  open();
  const readIds = () => loadSavedRoom(store, roomId)?.readIds;
  expect(markRoomRead(store, roomId, T, ['a', 'b'])).toBe(true);
  expect(markRoomRead(store, roomId, T, ['b', 'c'])).toBe(true);
  expect(readIds()).toEqual(['a', 'b', 'c']);
  expect(markRoomRead(store, roomId, T - 1, ['old'])).toBe(true);
  expect(markRoomRead(store, roomId, T, [''])).toBe(false);
  expect(readIds()).toEqual(['a', 'b', 'c']);
  markRoomRead(store, roomId, T + 1, ['d']);
  expect(readIds()).toEqual(['d']);
});

test('in a room of an earlier version, all who use the computer go on where it has them, and in a new one each by themselves', () => {
  const reads = () =>
    [ANN, BEN, EVE].map((person) => {
      markRoomJoined(store, roomId, T, person);
      return loadSavedRoom(store, roomId)?.readAt;
    });
  open();
  markRoomJoined(store, roomId, T, BEN);
  markRoomRead(store, roomId, T);
  expect(reads()).toEqual([0, T, 0]);

  writeSavedRoom(store, { roomId, link: groupLink, openedAt: T, readAt: T, readIds: [], joinedAs: BEN });
  // it is opened again now
  open();
  expect(reads()).toEqual([T, T, T]);
});

test('the reading place belongs to the person who is in the room', () => {
  const place = { id: 'a', offset: 12 };
  const kept = () => loadSavedRoom(store, roomId)?.readingPlace;
  open();
  markRoomJoined(store, roomId, T, ANN);
  setReadingPlace(store, roomId, BEN, place);
  expect(kept()).toBeUndefined();
  setReadingPlace(store, roomId, ANN, place);
  markRoomJoined(store, roomId, T + 1, ANN);
  expect(kept()).toEqual(place);
  markRoomJoined(store, roomId, T + 2, BEN);
  expect(kept()).toBeUndefined();
  expect([clearRoomJoin(store, roomId), clearRoomJoin(store, roomId)]).toEqual([true, false]);
  expect(loadSavedRoom(store, roomId)?.joinedAs).toBeUndefined();
});

test('forgetting a room leaves none of its secrets, and touches no other room', () => {
  const other = createRoomInvitation(true);
  const admission = { roomSecret: SECRET, ends: T + 100 };
  open();
  keepAdmission(store, invitation, admission, T);
  keepAdmissionInWindow(store, invitation, admission);
  expect(keptAdmission(store, invitation, T)).toEqual(admission);
  writeInvitationOwner(store, invitation, { ...admission, inviterSk }, T);
  writeInvitationOwner(store, other.invitation, { roomSecret: inviterSk, inviterSk: other.inviterSk }, T);

  forgetSavedRoom(store, roomId);
  expect(store.keys()).toEqual([`quendle.invitation-owner.v1.${deriveInvitationId(other.invitation)}`]);
});

test('a room that is over can be read for as long as it stands in the list, unless the person did not keep it', () => {
  const { invitation: single, inviterSk: singleSk } = createRoomInvitation();
  const id = deriveInvitationId(single);
  const link = encodeRoomLink('https://quendle.example/j/', { ...common, invitation: single });
  const terms = { invitation: id, room: roomId, delegate: publicKeyOf(inviterSk) };
  const delegate = { delegateSk: inviterSk, chain: extendDelegation([], terms, singleSk, T) };
  const secretAfterDays = () => keptAdmission(store, single, T + 432_000);

  open({ link });
  keepAdmission(store, single, { roomSecret: SECRET, delegate, reached: 0 }, T);
  endSavedRoom(store, roomId, T + 5);
  expect(secretAfterDays()).toEqual({ roomSecret: SECRET });
  forgetSavedRoom(store, roomId);
  expect(secretAfterDays()).toBeNull();

  open({ link });
  setRoomKept(store, roomId, false);
  endSavedRoom(store, roomId, T + 5);
  expect(secretAfterDays()).toBeNull();
});

test('an owner record opens for its own invitation only, and is found by the room’s authority', () => {
  const single = createRoomInvitation();
  const guests = createRoomInvitation();
  const owner = { roomSecret: SECRET, inviterSk };
  writeInvitationOwner(store, invitation, owner, T);
  writeInvitationOwner(store, single.invitation, { ...owner, inviterSk: single.inviterSk }, T);
  const made = { ...guests.invitation, authority: invitation.inviter };
  writeInvitationOwner(store, made, { ...owner, inviterSk: guests.inviterSk }, T);
  expect([invitationOwner(store, invitation), invitationOwner(store, single.invitation)?.inviterSk]).toEqual([
    owner,
    single.inviterSk,
  ]);
  const found = ownInvitations(store, invitation.inviter).map((each) => each.invitation);
  expect(found).toHaveLength(2);
  expect(found).toEqual(expect.arrayContaining([invitation, made]));

  expect(invitationOwner(store, { ...invitation, inviter: single.invitation.inviter })).toBeNull();
  expect(invitationOwner(store, invitation)).toEqual(owner);
});

test('a room on a home node is kept by itself, and only under its own name', () => {
  const node = descriptorOf({ room: roomId });
  const link = nodeRoomLink('https://quendle.example/j/', node.event, T);
  expect(open({ link })).toMatchObject({ keep: true, link });
  expect(open().hadNoKeeper, 'it has one, though its link holds no invitation').toBeUndefined();
  expect(() => open({ link, roomId: ANN })).toThrow('The hosted room link names another room');
});
