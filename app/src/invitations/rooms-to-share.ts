import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { invitedPeople } from '../records/invited-people.ts';
import { isRoomOver, type SavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { PersonStore } from '../records/stores.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { otherInChat } from './chat-invitation.ts';

/** A room of this person's, as far as somebody else has to do with it. */
export type RoomToShare = {
  readonly room: SavedRoom;
  readonly title: string;
  /** They are there, or have written. */
  readonly isThere: boolean;
  readonly isInvited: boolean;
  /** When this person invited them, if it is known. */
  readonly invitedAt: Seconds | null;
};

export type RoomsToShareNeeds = {
  readonly list: Pick<RoomList, 'rooms' | 'look'>;
  readonly records: PersonStore;
  readonly clock: Clock;
};

/** All rooms into which `own` could invite `other`. `place` is where the two write to each other, or did. */
export function roomsToShare(
  { list, records, clock }: RoomsToShareNeeds,
  { own, other, place }: { readonly own: string; readonly other: string; readonly place: string | null },
): readonly RoomToShare[] {
  const now = nowSeconds(clock);
  const said = (place && list.look(place)?.chat?.messages()) || [];
  const invitations = new Map(
    said.flatMap(({ participant, invite, sentAt }) =>
      participant === own && invite?.to === other ? [[invite.room, sentAt] as const] : [],
    ),
  );
  return list.rooms.flatMap((room) => {
    const { roomId } = room;
    const link = readLink(room.link);
    // what others have put there is theirs to share
    if (!link || room.invited || link.policy?.quiet || otherInChat(link, own) || isRoomOver(room, now)) return [];
    const seen = list.look(roomId);
    const people = [...(seen?.present() ?? []), ...(seen?.chat?.messages() ?? [])];
    const invitedAt = invitations.get(roomId) ?? null;
    return {
      room,
      title: roomTitle(room),
      invitedAt,
      isThere: people.some(({ participant }) => participant === other),
      isInvited: invitedAt !== null || invitedPeople(records, roomId).includes(other),
    };
  });
}

/** Under a room to which somebody was invited. Both in milliseconds. */
export function invitedNotJoinedText(at: number | null, now: number): string {
  if (at === null) return 'Invited, not joined yet';
  const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0);
  // a day is an hour shorter or longer when the clocks change
  const days = Math.round((midnight(now) - midnight(at)) / 86_400_000);
  return `Invited ${days === 0 ? 'today' : days === 1 ? 'yesterday' : `on ${formatDayOfYear(at / 1000)}`}, not joined yet`;
}
