import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { EpochWaiting, SessionEvents, SessionRoom } from '../../../../lib/session/session-options.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import { DEVICE_ACCESS_PENDING } from '../../diagnostics/check-result.ts';
import { goOnWithEnding } from '../../home-node/own-ending.ts';
import type { RoomAccess, RoomContext } from '../../open/room-context.ts';
import type { RoomStage } from '../../open/room-stage.ts';
import { ASK_HOST_AGAIN } from '../../records/approved-rooms.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';
import type { Status } from '../../shell/status-line.ts';
import { createKeptKeys, type KeptKeysNeeds } from './kept-keys.ts';

export type FollowKeysNeeds = KeptKeysNeeds & {
  readonly stage: Pick<RoomStage, 'close'>;
  showStatus(status: Status): void;
  /** A room is over. */
  ended(end: RoomEnd): void;
  /** Hears from elsewhere whether the room is over. Gives the end of that. */
  awaitEnd(access: RoomAccess): () => void;
};

type KeyOptions = Pick<SessionRoom, 'keysByHand' | 'epoch' | 'people'> & { readonly on: SessionEvents };

const WAITING: Readonly<Record<EpochWaiting, string>> = {
  unanswered: 'This room has moved to a new key. Waiting for a member to bring this device up to date.',
  unknown: 'Waiting for somebody in this room to let you in.',
  exposed:
    'Somebody who was removed still has this room’s key. What you write goes out once its keeper has changed it again.',
};
const UNSAVED =
  'This device could not save the room’s new key. Check its storage: without the key, somebody has to bring it up to date next time.';

/** The room's key changes whenever a member is removed. Keeps each one for the next visit, and says what the person must know. */
export const createKeyFollower =
  ({ stage, showStatus, ...needs }: FollowKeysNeeds) =>
  (room: RoomContext, roomId: string): KeyOptions => {
    const approval = room.access?.approved;
    const keys = createKeptKeys(needs, roomId, approval);
    const say = (status: Status) => room.current() && showStatus(status);
    let isEndAwaited = false;

    function end(text: string): void {
      if (stage.close(room)) showStatus({ kind: 'problem', text });
    }

    /** The key that this device lacks may be the one with which the room was ended: then no member is there to hand it over. */
    function awaitEnd(): void {
      if (isEndAwaited || !room.access) return;
      isEndAwaited = true;
      room.onClose(needs.awaitEnd(room.access));
    }

    function orSay(work: Promise<unknown>): void {
      work.catch((error) => {
        console.warn('What became of the room’s key could not be saved:', error);
        say({ kind: 'problem', text: UNSAVED });
      });
    }

    return {
      keysByHand: approval !== undefined,
      epoch: keys.epoch,
      people: keys.people,
      on: {
        people: keys.seen,
        epoch: (kept) => orSay(keys.moved(kept)),
        keyInUse: keys.inUse,
        waiting(isWaiting, why) {
          if (approval && isWaiting && why !== 'exposed') {
            orSay(needs.approved.missed(roomId, approval.participant));
            end(ASK_HOST_AGAIN);
          } else {
            const finding = why === 'exposed' ? undefined : DEVICE_ACCESS_PENDING;
            say(isWaiting ? { kind: 'problem', text: WAITING[why], finding } : { kind: 'done', text: '' });
            if (isWaiting) awaitEnd();
          }
        },
        removed({ by }) {
          const name = by && nameOf(room, by);
          orSay(keys.removed());
          end(name ? `You were removed from this room by ${name}.` : 'You were removed from this room.');
          // the maker of a room on a node was promised that nothing of it stays with others
          if (room.access?.node && !room.access.node.existing) {
            needs.ended({ roomId, how: 'byKeeper', at: nowSeconds(needs.clock), destruct: true });
          }
        },
        closed({ by, destruct = false }) {
          // its relay may tell what its answer did not
          if (room.joined?.home) goOnWithEnding(room.joined.home.room, (ending) => ending.destruct === destruct);
          const how = by !== undefined && by === room.joined?.session.participant ? 'byMe' : 'byKeeper';
          needs.ended({ roomId, how, at: nowSeconds(needs.clock), destruct });
        },
      },
    };
  };

function nameOf({ joined }: RoomContext, participant: string): string | null {
  if (!joined) return null;
  const { session } = joined;
  const people = everybodyIn(session.participants(), session.chat.messages());
  const isNamed = people.some((person) => person.participant === participant && person.name !== null);
  return isNamed ? labelsInRoom(session)(participant) : null;
}
