import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { everybodyIn } from '../../../../lib/room/session/people-view.ts';
import type { EpochWaiting, KeptEpoch, RoomSessionOptions } from '../../../../lib/room/session/session-options.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { type ApprovedRooms, ASK_HOST_AGAIN } from '../../joining/approved-rooms.ts';
import { readRoomEpochRecord, writeRoomEpochRecord } from '../../room-records/epoch-records.ts';
import { clearRoomJoin, endSavedRoom, markRoomSelfDestruct } from '../../room-records/saved-rooms.ts';
import type { Status } from '../../shell/status-line.ts';
import type { RoomContext } from '../state/room-context.ts';
import type { RoomStage } from '../state/room-stage.ts';

export type FollowKeysNeeds = {
  readonly stage: RoomStage;
  readonly store: KeyValueStore;
  readonly clock: Clock;
  readonly approved: ApprovedRooms;
  showStatus(status: Status): void;
};

type KeyOptions = Pick<
  RoomSessionOptions,
  'keysByHand' | 'epoch' | 'onEpoch' | 'onEpochWaiting' | 'onRemoved' | 'onClosed'
>;

const WAITING: Readonly<Record<EpochWaiting, string>> = {
  unanswered: 'This room has moved to a new key. Waiting for a member to bring this device up to date.',
  unknown: 'Waiting for somebody in this room to let you in.',
};
const UNSAVED =
  'This device could not save the room’s new key. Check its storage: without the key, somebody has to bring it up to date next time.';

/** The room's key changes whenever somebody is removed. Keeps each one for the next visit, and says what the person must know. */
export const createKeyFollower =
  ({ stage, store, clock, approved, showStatus }: FollowKeysNeeds) =>
  (room: RoomContext, roomId: string): KeyOptions => {
    const place = room.access?.approved;
    const isShown = () => stage.shown === room;

    function end(text: string): void {
      if (!isShown()) return;
      stage.show(null);
      showStatus({ kind: 'problem', text });
    }

    async function save(kept: KeptEpoch): Promise<void> {
      if (place) await approved.moved(roomId, place.participant, kept);
      else writeRoomEpochRecord(store, roomId, kept, nowSeconds(clock));
    }

    function orSay(work: Promise<unknown>): void {
      work.catch((error) => {
        console.warn('The room’s new key could not be saved:', error);
        if (isShown()) showStatus({ kind: 'problem', text: UNSAVED });
      });
    }

    return {
      keysByHand: place !== undefined,
      epoch: place?.epoch ?? readRoomEpochRecord(store, roomId) ?? undefined,
      onEpoch: (kept) => orSay(save(kept)),
      onEpochWaiting(waiting, why) {
        if (place && waiting) {
          orSay(approved.missed(roomId, place.participant));
          end(ASK_HOST_AGAIN);
        } else if (isShown())
          showStatus(waiting ? { kind: 'problem', text: WAITING[why] } : { kind: 'done', text: '' });
      },
      onRemoved({ by }) {
        const name = by && nameOf(room, by);
        clearRoomJoin(store, roomId);
        if (place) orSay(approved.removed(roomId, place.participant));
        end(name ? `You were removed from this room by ${name}.` : 'You were removed from this room.');
      },
      onClosed({ destruct }) {
        if (destruct) markRoomSelfDestruct(store, roomId);
        endSavedRoom(store, roomId, nowSeconds(clock));
        end('This room was ended by the person who started it.');
      },
    };
  };

function nameOf({ joined }: RoomContext, participant: string): string | null {
  if (!joined) return null;
  const { session } = joined;
  const people = everybodyIn(session.participants(), session.chat.messages());
  return people.find((person) => person.participant === participant)?.name ?? null;
}
