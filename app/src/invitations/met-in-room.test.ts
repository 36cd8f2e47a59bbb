/*
 * Tests which name and room metInRoom gives for a stranger. One table feeds both fakes: the saved
 * rooms with their links, and look, which gives the people of a room. Several rows for the same
 * person show which rooms are passed over before one answers.
 */
import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import type { SummarySource } from '../rooms/list/room-summary.ts';
import { privateChatPolicy } from './chat-invitation.ts';
import { metInRoom } from './met-in-room.ts';

const [ADA, JONAS, FALSE_JONAS, NAMELESS, LENA] = ['a', 'b', 'c', 'd', 'e'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
];

type More = 'invited' | 'private' | 'seen earlier';

/** Each room has one other member. */
const ROOMS: readonly (readonly [title: string, member: string, name: string | null, more?: More])[] = [
  ['Invited to', JONAS, 'Uncle Tom', 'invited'],
  ['Uncle Tom', JONAS, 'Uncle Tom', 'private'],
  ['Nameless', JONAS, null],
  ['Summer at the lake', JONAS, 'Jonas'],
  ['Flat hunt', FALSE_JONAS, 'Jonas'],
  ['Choir', NAMELESS, null],
  ['Reading circle', LENA, 'Lena', 'seen earlier'],
];

test('a stranger is known by the name that they bear in a room of the person’s own', () => {
  const { invitation } = createRoomInvitation(true);
  const rooms = ROOMS.map(([name, member, , more]) => {
    // The policy travels inside the encoded link, so a private chat differs from the other rooms
    // only by what its link says.
    const policy = more === 'private' ? privateChatPolicy(ADA, member) : null;
    const link = encodeRoomLink('https://rooms.example/j/', { invitation, policy, relays: [], iceUrls: [] });
    // The title doubles as the room id, which lets look find the row again by that id.
    return { roomId: name, name, link, ...(more === 'invited' && { invited: true }) } as SavedRoom;
  });
  const look = (roomId: string) => {
    const [, participant, name, more] = ROOMS.find(([title]) => title === roomId) ?? [];
    const people = () => [{ participant, name }];
    // Somebody seen earlier is absent from present and stands in seenPeople alone, so Lena is
    // found only if both are consulted.
    const there = more === 'seen earlier' ? { present: () => [], seenPeople: people } : { present: people };
    return { name: null, ...there, chat: { messages: () => [] } } as unknown as SummarySource['watch'];
  };
  const known = () => ({
    nameOf: () => null,
    // Marks one key as bearing a name that belongs to another, which is why that Jonas is expected
    // with his short key added.
    isOfAnother: (_: string, participant: string) => participant === FALSE_JONAS,
  });
  const met = (other: string) => metInRoom({ list: { rooms, look }, own: ADA, known }, other);
  // Three rows for this key come first, one invited, one private and one without a name. None of
  // them may answer, so the fourth does.
  expect(met(JONAS)).toEqual({ name: 'Jonas', room: 'Summer at the lake' });
  expect(met(FALSE_JONAS)).toEqual({ name: `Jonas (${shortNpub(FALSE_JONAS)})`, room: 'Flat hunt' });
  // The only room with this member has no name for them, so the result is null and not a room
  // without a name.
  expect(met(NAMELESS)).toBeNull();
  expect(met(LENA)).toEqual({ name: 'Lena', room: 'Reading circle' });
});
