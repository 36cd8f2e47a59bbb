/*
 * Checks who may still let the maker of a room in from a second device, judged by that device's
 * own room list. Three windows share one clock and one relay: the desk makes the rooms, the laptop
 * gets the desk's entry with its startsAt, and the guest remembers the bare link. Links that are
 * built by hand then cover the cases that a started room does not give.
 */
import { expect, test } from 'vitest';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import { listRoomRecords, writeSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { openWindow } from '../ways-in-fixture.ts';
import { whoLetsMakerIn } from './made-elsewhere.ts';

test('the maker of a room that asks is told so on another device, and no guest is', async () => {
  const world = { clock: createFakeClock(), relay: createMemoryRelay() };
  const [desk, laptop, guest] = [openWindow(world), openWindow(world), openWindow(world)];
  const whoLetsIn = ({ records }: typeof desk, link: string) => whoLetsMakerIn(records, listRoomRecords(records), link);
  for (const asks of [true, false]) {
    await desk.ways.start({ name: 'Choir', asks, lifetime: null }, new AbortController().signal);
    await world.clock.pass(3000);
    const { roomId } = desk.room().session;
    const made = listRoomRecords(desk.records).find((room) => room.roomId === roomId);
    if (!made) throw new Error('The room is not in the list.');
    const { link, openedAt, startsAt } = made;
    // as the account brings it
    writeSavedRoom(laptop.records, { roomId, link, openedAt, startsAt, readAt: 0, readIds: [] });
    // No startsAt is passed here. whoLetsMakerIn takes an entry for the maker's only when it has a
    // beginning and no end, so the guest gets null for the very same link.
    rememberRoom(guest.records, { roomId, link, openedAt: 1 });
    expect([desk, laptop, guest].map((window) => whoLetsIn(window, link))).toEqual([
      null,
      asks ? 'member' : null,
      null,
    ]);
  }
  // The desk is now in the room of the last pass, with asks false. linkBy therefore sets
  // persistent to false, because a persistent invitation is answered with null before the list is
  // looked at.
  const { access } = desk.room();
  if (!access?.invitation) throw new Error('The room has no invitation.');
  const { roomId } = access;
  const linkBy = (invitation: object) =>
    `https://rooms.example/j/#${encodeShareFragment({ ...access, invitation: { ...access.invitation, persistent: false, ...invitation } as RoomInvitation })}`;
  // a member who was removed could let her into a room of their own
  expect(whoLetsIn(laptop, linkBy({ bearer: new Uint8Array(32).fill(7) }))).toBe(null);
  const byHand = linkBy({ ownerApprovedRoom: roomId, authority: undefined });
  // The link has to stand in the list letter for letter, or the answer would be null as for the
  // link above.
  writeSavedRoom(laptop.records, { roomId, link: byHand, openedAt: 1, startsAt: 1, readAt: 0, readIds: [] });
  expect(whoLetsIn(laptop, byHand)).toBe('maker');
});
