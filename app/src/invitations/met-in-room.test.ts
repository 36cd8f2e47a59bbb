import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import type { SummarySource } from '../rooms/list/room-summary.ts';
import { privateChatPolicy } from './chat-invitation.ts';
import { metInRoom } from './met-in-room.ts';

const [ADA, JONAS, FALSE_JONAS, NAMELESS] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];

/** Each room has one who has written there. */
const ROOMS: readonly (readonly [title: string, writer: string, name: string | null, more?: 'invited' | 'private'])[] =
  [
    ['Invited to', JONAS, 'Uncle Tom', 'invited'],
    ['Uncle Tom', JONAS, 'Uncle Tom', 'private'],
    ['Nameless', JONAS, null],
    ['Summer at the lake', JONAS, 'Jonas'],
    ['Flat hunt', FALSE_JONAS, 'Jonas'],
    ['Choir', NAMELESS, null],
  ];

test('a stranger is known by the name that they bear in a room of the person’s own', () => {
  const { invitation } = createRoomInvitation(true);
  const rooms = ROOMS.map(([name, writer, , more]) => {
    const policy = more === 'private' ? privateChatPolicy(ADA, writer) : null;
    const link = encodeRoomLink('https://rooms.example/j/', { invitation, policy, relays: [], iceUrls: [] });
    return { roomId: name, name, link, ...(more === 'invited' && { invited: true }) } as SavedRoom;
  });
  const look = (roomId: string) => {
    const [, participant, name] = ROOMS.find(([title]) => title === roomId) ?? [];
    const present = () => [{ participant, name }];
    return { name: null, present, chat: { messages: () => [] } } as unknown as SummarySource['watch'];
  };
  const known = () => ({ nameOf: () => null, isOfAnother: (_: string, participant: string) => participant !== JONAS });
  const met = (other: string) => metInRoom({ list: { rooms, look }, own: ADA, known }, other);
  expect(met(JONAS)).toEqual({ name: 'Jonas', room: 'Summer at the lake' });
  expect(met(FALSE_JONAS)).toEqual({ name: `Jonas (${shortNpub(FALSE_JONAS)})`, room: 'Flat hunt' });
  expect(met(NAMELESS)).toBeNull();
});
