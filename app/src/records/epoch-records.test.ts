import { beforeEach, expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import type { KeptEpoch } from '../../../lib/session/session-options.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from './epoch-records.ts';
import { personInMemory } from './records-fixture.ts';
import {
  hasRotatedRoom,
  keepRotatedRoomAccess,
  type RotatedRoomAccess,
  readRotatedRoomAccess,
  retireRotatedAccess,
  rotatedPastEpochs,
} from './rotated-rooms.ts';
import type { PersonStore } from './stores.ts';

const T = 1_767_225_600;
const MONTH = 30 * 24 * 60 * 60;
const key = (digit: number) => new Uint8Array(32).fill(digit);
const { roomId } = deriveRoom(key(1));
const [ann, ben, cat] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

let store: PersonStore;
beforeEach(() => {
  store = personInMemory();
});

const keptEpoch = (epoch: number, more: Partial<KeptEpoch> = {}): KeptEpoch => ({
  epoch,
  secret: key(epoch),
  past: [],
  removed: [],
  members: [ann],
  ...more,
});

test('the newest epoch is kept, with those that were left within the last 30 days', () => {
  const past = [3, 2, 0].map((epoch) => ({ epoch, secret: key(epoch + 1), leftAt: T - MONTH + epoch - 1 }));
  writeRoomEpochRecord(store, roomId, keptEpoch(4, { past, removed: [ben] }), T);
  const kept = keptEpoch(4, { past: past.slice(0, 2), removed: [ben] });
  expect(readRoomEpochRecord(store, roomId)).toEqual(kept);
  writeRoomEpochRecord(store, roomId, keptEpoch(3), T);
  expect(readRoomEpochRecord(store, roomId)).toEqual(kept);
  // another window has not heard of all members
  writeRoomEpochRecord(store, roomId, { ...kept, members: [] }, T);
  expect(readRoomEpochRecord(store, roomId)).toEqual(kept);
  // another key of the same number counts, when the room has gone over to it
  writeRoomEpochRecord(store, roomId, { ...kept, secret: key(9) }, T);
  expect(readRoomEpochRecord(store, roomId)?.secret).toEqual(key(9));
});

test('a damaged record counts as none, and a damaged part of it hides no other', () => {
  const place = `quendle.room-epoch.v2.${roomId}`;
  for (const text of ['', '{}', '{"epoch":0,"secret":""}', JSON.stringify({ epoch: 2, secret: 'aa' })]) {
    store.set(place, text);
    expect(readRoomEpochRecord(store, roomId)).toBeNull();
  }
  const record = {
    epoch: 2,
    secret: '02'.repeat(32),
    past: [{ epoch: 2 }, 7],
    removed: [ben, 'x'],
    members: [ben, ann],
  };
  store.set(place, JSON.stringify(record));
  expect(readRoomEpochRecord(store, roomId)).toEqual(keptEpoch(2, { removed: [ben] }));
});

test('access to a room that only its owner opens is kept for each person, and nothing older or foreign replaces it', () => {
  const linkOf = ({ invitation }: ReturnType<typeof createRoomInvitation>) =>
    encodeRoomLink('https://example.com/', {
      invitation: { ...invitation, ownerApprovedRoom: roomId },
      relays: [],
      iceUrls: [],
    });
  const owner = createRoomInvitation();
  const access: RotatedRoomAccess = {
    link: linkOf(owner),
    roomSecret: key(1),
    epoch: 3,
    epochSecret: key(3),
    rotatedAt: T,
    past: [{ epoch: 2, secret: key(2), leftAt: T + 5 }],
  };
  const keep = (more: Partial<RotatedRoomAccess>, participant = ann) =>
    keepRotatedRoomAccess(store, roomId, participant, { ...access, ...more }, T + 10);
  keep({ ownerSk: owner.inviterSk });
  keep({ epoch: 4, epochSecret: key(4), needsApproval: true });
  const kept = readRotatedRoomAccess(store, roomId, ann);
  expect(kept).toMatchObject({ epoch: 4, ownerSk: owner.inviterSk, needsApproval: true });
  // nothing older replaces the access, also while the clock is a year ahead
  for (const now of [T + 10, T + 365 * 86_400]) {
    if (kept) keepRotatedRoomAccess(store, roomId, ann, kept, now);
    expect(kept && rotatedPastEpochs(kept, now).map(({ epoch }) => epoch)).toEqual([2, 0]);
  }

  const latest = 'does not match the latest room key';
  const damaged = 'could not verify its saved access';
  const refused: [Partial<RotatedRoomAccess>, string, string?][] = [
    [{}, latest],
    [{ epoch: 4, epochSecret: key(4) }, latest],
    [{ epoch: 4, epochSecret: key(5) }, latest, ben],
    [{ epoch: 5, rotatedAt: T + 1 }, 'owner and key change already kept', ben],
    [{ epoch: 5, link: linkOf(createRoomInvitation()) }, 'does not match the owner already kept', ben],
    [{ epoch: 5, epochSecret: key(5), roomSecret: key(6) }, damaged],
    [{ epoch: 5, epochSecret: key(5), past: [{ epoch: 2, secret: key(2), leftAt: T - 1 }] }, damaged],
    [{ epoch: 5, epochSecret: key(5), ownerSk: key(8) }, damaged],
    [{ epoch: 5, rotatedAt: T + 11 }, damaged],
  ];
  for (const [more, message, participant] of refused) expect(() => keep(more, participant)).toThrow(message);
  expect(readRotatedRoomAccess(store, roomId, ann)).toEqual(kept);

  retireRotatedAccess(store, roomId, ann);
  expect(hasRotatedRoom(store, roomId)).toBe(true);
  expect(store.get(`quendle.rotated-room.v1.${roomId}`)).toBe(publicKeyOf(owner.inviterSk));
  expect(() => keep({ link: linkOf(createRoomInvitation()) }, cat)).toThrow('does not match the owner already kept');
  keep({}, cat);
});
