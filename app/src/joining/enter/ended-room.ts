import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { parseLink } from '../../../../lib/home-node/any-link.ts';
import { isClosedTo } from '../../../../lib/room/access/room-policy.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import type { RoomContext, RoomPhase } from '../../open/room-context.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { keptAdmission } from '../../records/kept-admissions.ts';
import { roomOfPerson } from '../../records/last-in-room.ts';
import { guestBefore } from '../../records/participant-key.ts';
import { isRoomOver, listRoomRecords, type SavedRoom } from '../../records/saved-room.ts';
import { whyOver } from '../../room/endings/end-texts.ts';
import type { Admission, createKnownAdmissions } from '../link/known-admission.ts';
import { type KeptChatNeeds, openKeptChat } from './kept-chat.ts';

export type EndedRoomNeeds = KeptChatNeeds & {
  readonly known: ReturnType<typeof createKnownAdmissions>;
  /** The account that acts here, or null. */
  acting(): string | null;
};

/**
 * No member answers in a room that is over, and what this device has kept of it can still be read. Gives how the room stands then,
 * or null when its link leads to none that ended here.
 */
export function createEndedRooms({ store, clock, archives, known, acting }: EndedRoomNeeds) {
  function open(room: RoomContext, saved: SavedRoom): RoomPhase {
    const note = whyOver(saved);
    const { invitation, policy, secret } = parseLink(saved.link);
    const { roomId } = saved;
    const { joinedAs } = roomOfPerson(store, acting(), saved, { now: nowSeconds(clock) });
    const participant = joinedAs ?? acting() ?? '';
    const guest = guestBefore(store, roomId, participant);
    // another person who uses this device was in the chat
    if (isClosedTo(policy, [participant, guest ?? undefined])) return { at: 'failed', problem: note, isFinal: true };
    const admission: Admission | null = invitation
      ? (known(invitation) ?? keptAdmission(store, invitation, nowSeconds(clock)))
      : secret && { roomSecret: secret };
    // people were told that one which destroys itself can be read nowhere any more
    if (!admission || saved.destruct) return { at: 'failed', problem: note, isFinal: true };
    const { roomSecret } = admission;
    const epoch = admission.approved?.epoch ?? readRoomEpochRecord(store, deriveRoom(roomSecret).roomId);
    room.onClose(() => {
      for (const key of [roomSecret, admission.inviterSk, admission.delegate?.delegateSk]) wipe(key);
    });
    const chat = openKeptChat({ store, clock, archives }, room, { secret: roomSecret, policy, epoch, participant });
    return { at: 'over', note, roomId, chat, participant, guest };
  }

  return (room: RoomContext): RoomPhase | null => {
    const isOver = (saved: SavedRoom) => saved.link === room.link && isRoomOver(saved, nowSeconds(clock));
    const saved = listRoomRecords(store).find(isOver);
    return saved ? open(room, saved) : null;
  };
}
