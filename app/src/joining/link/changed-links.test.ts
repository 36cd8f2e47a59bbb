import { expect, test, vi } from 'vitest';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { roomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeInvitationRetirement, ROOM_ENDED_MESSAGE } from '../../../../lib/room/invitations/retirement.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { invitationOwner } from '../../records/kept-admissions.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { openWindow } from '../ways-in-fixture.ts';

test.each([true, false])(
  'a guest who sends back a changed link can neither end its room nor take it over (%s)',
  async (asks) => {
    vi.spyOn(console, 'error').mockReturnValue();
    const clock = createFakeClock();
    const relay = createMemoryRelay();
    const ann = openWindow({ clock, relay });
    await ann.ways.start({ name: 'Choir', asks, lifetime: null }, new AbortController().signal);
    await clock.pass(3000);
    const { roomId, invitation } = ann.room().access ?? {};
    if (!roomId || !invitation) throw new Error('Ann has no room.');

    const inviterSk = newSecretKey();
    const changed = roomInvitation(invitation.bearer, publicKeyOf(inviterSk), true);
    const terms = { ended: true, destruct: true, now: nowSeconds(clock) };
    await relay.connect().publish(encodeInvitationRetirement({ invitation: changed, inviterSk, ...terms }));
    ann.ways.open(encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation: changed }));
    await clock.pass(3000);
    expect(ann.stage.shown?.phase).toMatchObject({ at: 'failed', problem: ROOM_ENDED_MESSAGE });
    expect(loadSavedRoom(ann.records, roomId)).not.toHaveProperty('endedAt');
    expect(invitationOwner(ann.records, invitation)).not.toBeNull();
  },
);

test('an invitation to a private chat leads into no other room', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const [ann, ben] = [openWindow({ clock, relay }), openWindow({ clock, relay })];
  await ann.ways.start({ name: 'Choir', asks: false, lifetime: null }, new AbortController().signal);
  await clock.pass(3000);
  const { roomId = '', invitation = null } = ann.room().access ?? {};
  const policy = { tier: 'open' as const, members: ['a1'.repeat(32), 'b2'.repeat(32)] };
  const link = encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation, policy });
  rememberRoom(ben.records, { roomId: 'cd'.repeat(32), link, name: 'Ann', openedAt: nowSeconds(clock) });
  ben.ways.open(link, 'Ann', true);
  await clock.pass(3000);
  const problem = 'This invitation opened a different room. Ask the sender to correct it before continuing.';
  expect(ben.stage.shown?.phase).toMatchObject({ at: 'failed', problem, isFinal: true });
  expect(loadSavedRoom(ben.records, roomId)).toBeNull();
});
