import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { parseRoomLink } from '../../../lib/room/links/room-link.ts';
import { generateRoomSecret } from '../../../lib/room/room-keys.ts';
import { encodeShareFragment } from './share-fragment.ts';

const { invitation } = createRoomInvitation();
const relays = Array.from({ length: 9 }, (_, index) => `wss://${index}.example/`);
const room = { secret: generateRoomSecret(), invitation, relays, iceUrls: [], policy: null, name: 'Tea' };
const share = (changes: Partial<typeof room> | { invitation: null }) =>
  parseRoomLink(`https://app.example/j/#${encodeShareFragment({ ...room, ...changes })}`);

test('the shared link carries the secret only when the room has no invitation', () => {
  expect(share({})).toMatchObject({ invitation, secret: null, relays: relays.slice(0, 8), name: 'Tea' });
  expect(share({ invitation: null })).toMatchObject({ invitation: null, secret: room.secret });
  const approved = { ...invitation, ownerApprovedRoom: 'a'.repeat(64) };
  expect(share({ invitation: approved })).toMatchObject({ invitation: approved, secret: null });
  const pairing = { pairingCode: new Uint8Array(16), pairingPerson: null };
  expect(() => encodeShareFragment({ ...room, invitation: approved }, pairing)).toThrow('Ask the host to approve');
});
