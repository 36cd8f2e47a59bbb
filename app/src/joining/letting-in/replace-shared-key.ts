import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { generateEpochSecret } from '../../../../lib/room/epochs/rekey-writer.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { everybodyIn, type NamedPerson } from '../../../../lib/session/people-view.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { RoomStage } from '../../open/room-stage.ts';
import { encodeShareFragment } from '../../open/share-fragment.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';

export type ReplaceKeyNeeds = {
  readonly stage: Pick<RoomStage, 'close' | 'settled'>;
  readonly approved: Pick<ApprovedRooms, 'begin'>;
  readonly clock: Clock;
  /** What stands before the "#" of a link. */
  readonly linkBase: string;
  /** Resolves when the person is in, or cannot be. */
  open(link: string, title: string): Promise<RoomContext | null>;
};

/**
 * For a room whose first key has got into the wrong hands. The conversation goes on under a key that only the owner has, and the
 * owner lets each device in that should come along. Gives whether the room is open again.
 */
export const createKeyReplacement =
  ({ stage, approved, clock, linkBase, open }: ReplaceKeyNeeds) =>
  async (room: RoomContext): Promise<boolean> => {
    const { access, joined, title } = room;
    if (!access || !joined) return false;
    const { roomId } = access;
    const { invitation, inviterSk: ownerSk } = createRoomInvitation();
    const fragment = encodeShareFragment({ ...access, invitation: { ...invitation, ownerApprovedRoom: roomId } });
    const link = `${linkBase}#${fragment}`;
    // copied, since the room wipes its own when it closes
    const secrets = { roomSecret: access.secret.slice(), epochSecret: generateEpochSecret(), ownerSk };
    const before = membersByName(joined.session);
    stage.close(room);
    await stage.settled();
    const first = { link, ...secrets, epoch: 1, rotatedAt: nowSeconds(clock), past: [], before };
    await approved.begin(roomId, joined.session.participant, first);
    const again = await open(link, title);
    return again?.current() === true && again.joined !== null;
  };

/** Read before the change of key: afterwards, silent members have no name. */
function membersByName({ nextMembers, participants, chat, seenPeople }: RoomSession): readonly NamedPerson[] {
  const names = new Map(
    everybodyIn(participants(), chat.messages(), seenPeople()).map(({ participant, name }) => [participant, name]),
  );
  return nextMembers().map((participant) => ({ participant, name: names.get(participant) ?? null }));
}
