import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createApprovedRooms } from './approved-rooms.ts';
import { personInMemory } from './records-fixture.ts';

const ann = publicKeyOf(new Uint8Array(32).fill(3));

test('whoever missed a key has to be let in again, and still reads what they could read before', async () => {
  const clock = createFakeClock();
  const rooms = createApprovedRooms({ store: personInMemory(), clock, lock: (_name, work) => work() });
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
  await rooms.missed(roomId, ann);
  expect(rooms.accessOf(roomId, invitation, ann)).toBeNull();
  const { epoch } = rooms.approvalOf(ann, await letIn(3));
  expect(epoch.past.map((past) => past.epoch)).toEqual([1, 0]);
  expect(epoch.past[0]?.secret).toEqual(first.epochSecret);
  expect(() => rooms.epochToGrant(roomId, ann, invitation, 3), 'only the owner lets others in').toThrow();
});
