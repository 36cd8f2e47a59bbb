/*
 * Takes the records of approved rooms through the course of a member and of an owner: let in, left
 * without a key, let in again, and replacing keys after the clock was wrong. The lock simply runs
 * its work, as nothing else changes the records here. The steps of a test share one store, so each
 * expectation rests on the epochs and dates that earlier steps left there.
 */
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveEpoch, deriveRoom, generateRoomSecret } from '../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createApprovedRooms } from './approved-rooms.ts';
import { readMessageKeys } from './message-keys.ts';
import { personInMemory } from './records-fixture.ts';
import type { RotatedRoomAccess } from './rotated-rooms.ts';

const ann = publicKeyOf(new Uint8Array(32).fill(3));

test('a member who missed a key has to be let in again, and still reads what they could read before', async () => {
  const clock = createFakeClock();
  const store = personInMemory();
  const rooms = createApprovedRooms({ store, clock, lock: (_name, work) => work() });
  const secret = generateRoomSecret();
  const { roomId } = deriveRoom(secret);
  const { invitation } = createRoomInvitation();
  const link = encodeRoomLink('https://rooms.example/j/', {
    relays: [],
    iceUrls: [],
    invitation: { ...invitation, ownerApprovedRoom: roomId },
  });
  const rotatedAt = nowSeconds(clock);
  const letIn = (epoch: number) =>
    rooms.admitted(roomId, ann, { link, secret, epoch: { epoch, secret: generateRoomSecret(), rotatedAt } });

  expect(rooms.accessOf(roomId, invitation, ann)).toBeNull();
  const first = await letIn(1);
  expect(rooms.accessOf(roomId, invitation, ann)).toEqual(first);
  const stranger = createRoomInvitation();
  expect(() => rooms.accessOf(roomId, stranger.invitation, ann)).toThrow('does not match the owner');

  await clock.pass(60_000);
  // The record stays and is only marked as needing approval. Its secret is therefore still there
  // to move into the past when the owner lets the device in again.
  await rooms.missed(roomId, ann);
  expect(rooms.accessOf(roomId, invitation, ann)).toBeNull();
  const { epoch } = rooms.approvalOf(ann, await letIn(3));
  // Epoch 2 is absent because this device never held its key. Epoch 1 was put in front when 3
  // replaced it.
  expect(epoch.past.map((past) => past.epoch)).toEqual([1, 0]);
  expect(epoch.past[0]?.secret).toEqual(first.epochSecret);
  // The access was kept without an `ownerSk`, so this rejects even though 3 is the current epoch.
  const grant = async () => rooms.epochToGrant(roomId, ann, invitation, 3);
  await expect(grant(), 'only the owner lets others in').rejects.toThrow();

  // Forty days is beyond the month for which the access keeps keys it has left. Epochs 1 and 0
  // drop out, while 3 is left only now, as 5 arrives.
  await clock.sleep(40 * 86_400_000);
  const later = rooms.approvalOf(ann, await letIn(5));
  expect(later.epoch.past.map((past) => past.epoch)).toEqual([3]);
  const { id, key } = deriveEpoch({ epoch: 1, secret: first.epochSecret });
  // `admitted` hands the message keys of past epochs to a record of their own, so epoch 1 can
  // still be read after the access has lost it.
  expect(readMessageKeys(store, roomId)).toContainEqual(expect.objectContaining({ id, key }));
});

test('an owner who replaced the key while the date lay ahead can let people in and remove them once it is right', async () => {
  const clock = createFakeClock();
  const store = personInMemory();
  const rooms = createApprovedRooms({ store, clock, lock: (_name, work) => work() });
  const roomSecret = generateRoomSecret();
  const { roomId } = deriveRoom(roomSecret);
  const { invitation, inviterSk: ownerSk } = createRoomInvitation();
  const approving = { ...invitation, ownerApprovedRoom: roomId };
  const link = encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation: approving });
  const epochSecret = generateRoomSecret();
  const first = { link, roomSecret, ownerSk, epochSecret, epoch: 1, past: [] };

  // A negative step back puts the clock six hours ahead, so `begin` stores a date that lies in the
  // future once the clock is right.
  clock.setBack(-6 * 3_600_000);
  await rooms.begin(roomId, ann, { ...first, rotatedAt: nowSeconds(clock) });
  clock.setBack(6 * 3_600_000);
  const replacedAt = nowSeconds(clock);
  const { epoch } = rooms.approvalOf(ann, rooms.accessOf(roomId, approving, ann) as RotatedRoomAccess);
  expect(epoch.past, 'nobody goes on speaking by the old key').toMatchObject([{ epoch: 0, leftAt: replacedAt }]);

  await clock.pass(2000);
  const left = { epoch: 1, secret: epochSecret, leftAt: nowSeconds(clock) };
  await clock.pass(2000);
  // `moved` first corrects the stored date, which is still ahead, to the present: four seconds
  // after `replacedAt`. The key left at two seconds is then raised to four as well, so that no key
  // is left before the date of the change.
  await rooms.moved(roomId, ann, { ...epoch, epoch: 2, secret: generateRoomSecret(), past: [left] });
  const { rotatedAt } = await rooms.epochToGrant(roomId, ann, approving, 2);
  await clock.pass(60_000);
  // After the correction the date is no longer ahead of the clock, so asking again a minute later
  // gives the same one.
  expect([rotatedAt, await rooms.epochToGrant(roomId, ann, approving, 2)]).toMatchObject([
    replacedAt + 4,
    { epoch: 2, rotatedAt },
  ]);
});
