import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { noteInvited } from '../records/invited-people.ts';
import { personInMemory } from '../records/records-fixture.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import type { SummarySource } from '../rooms/list/room-summary.ts';
import { privateChatPolicy } from './chat-invitation.ts';
import { invitedNotJoinedText, roomsToShare } from './rooms-to-share.ts';

const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];

test('people are invited to the rooms that are the person’s to share, and not where they are', () => {
  const records = personInMemory();
  const link = (policy = {}) => {
    const { invitation } = createRoomInvitation(true);
    return encodeRoomLink('https://rooms.example/j/', { invitation, policy: null, relays: [], iceUrls: [], ...policy });
  };
  const saved = (byte: string, more: Partial<SavedRoom> = {}): SavedRoom => ({
    roomId: byte.repeat(32),
    link: link(),
    openedAt: 1,
    readAt: 0,
    readIds: [],
    name: byte,
    ...more,
  });
  const rooms = [
    saved('01'),
    saved('02'),
    saved('03'),
    saved('04', { link: link({ policy: privateChatPolicy(ANN, BEN) }) }),
    saved('05', { invited: true }),
    saved('06', { endedAt: 1 }),
  ];
  const invite = { to: BEN, room: '02'.repeat(32), link: '' };
  const said: Readonly<Record<string, object>> = {
    '01': { participant: BEN },
    '04': { participant: ANN, invite, sentAt: 7 },
  };
  const look = (roomId: string) =>
    ({
      present: () => [],
      chat: { messages: () => [said[roomId.slice(0, 2)] ?? []].flat() },
    }) as unknown as SummarySource['watch'];
  noteInvited(records, '03'.repeat(32), BEN);
  const shared = roomsToShare(
    { list: { rooms, look }, records, clock: createFakeClock() },
    { own: ANN, other: BEN, place: '04'.repeat(32) },
  );
  expect(shared.map(({ title, isThere, isInvited, invitedAt }) => [title, isThere, isInvited, invitedAt])).toEqual([
    ['01', true, false, null],
    ['02', false, true, 7],
    ['03', false, true, null],
  ]);
});

test('an invitation of late last night was yesterday', () => {
  const at = (day: number, hour: number) => new Date(2026, 2, day, hour).getTime();
  const texts = [null, at(5, 1), at(4, 23), at(3, 23)].map((sent) => invitedNotJoinedText(sent, at(5, 2)));
  expect(texts).toEqual([
    'Invited, not joined yet',
    'Invited today, not joined yet',
    'Invited yesterday, not joined yet',
    'Invited on 3 March, not joined yet',
  ]);
});
