import { expect, test, vi } from 'vitest';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { listRoomRecords } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { createEndNotices } from './end-notice.ts';

test('a link ends the saved rooms that it led to, if its maker keeps them', () => {
  const [clock, store, ended] = [createFakeClock(), personInMemory(), vi.fn()];
  const { invitation } = createRoomInvitation(true);
  /** Somebody who was let in has made it. */
  const { invitation: guests } = createRoomInvitation();
  const links = [invitation, createRoomInvitation(true).invitation, { ...guests, authority: invitation.inviter }].map(
    (each) => encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation: each }),
  );
  const rooms = links.map((link, index) => ({ roomId: `${index}`.repeat(64), link, openedAt: 1 }));
  for (const room of rooms) rememberRoom(store, room);
  const notices = createEndNotices({
    rooms: () => listRoomRecords(store),
    clock,
    ended,
    openPool: createMemoryRelay().connect,
  });

  notices.found(links[0] ?? '', { ended: false, destruct: false });
  notices.found(links[2] ?? '', { ended: true, destruct: true });
  expect(ended).not.toHaveBeenCalled();
  notices.found(links[0] ?? '', { ended: true, destruct: true });
  const end = { roomId: '0'.repeat(64), how: 'byKeeper', at: clock.nowMs() / 1000, destruct: true };
  expect(ended).toHaveBeenCalledExactlyOnceWith(end);
});
