import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { writeInvitationOwner } from '../../records/kept-admissions.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { createAccountKeys } from './account-keys.ts';

const NOTHING = { secret: null, owner: null };

test('a guest who goes into a room at its maker’s computer does not take the right to keep it home with them', () => {
  const [records, clock] = [personInMemory(), createFakeClock()];
  const keysOf = (digit: string) => createAccountKeys({ records, clock, pubkey: digit.repeat(64) });
  const [ann, ben] = [keysOf('a'), keysOf('b')];
  const roomSecret = generateRoomSecret();
  const { roomId } = deriveRoom(roomSecret);
  const { invitation, inviterSk } = createRoomInvitation(true);
  writeInvitationOwner(records, invitation, { roomSecret, inviterSk }, 1);
  const link = encodeRoomLink('https://example.org/j/', { invitation, relays: [], iceUrls: [] });
  const room = { link, openedAt: 1 };

  const bookmark = ann.join(roomId, room, NOTHING);
  expect(bookmark).toMatchObject({ secret: toHex(roomSecret), owner: { key: toHex(inviterSk) } });
  ann.join(roomId, room, bookmark); // as when it comes back to her
  expect(ben.join(roomId, room, NOTHING)).toEqual({ secret: toHex(roomSecret), owner: null });
});
