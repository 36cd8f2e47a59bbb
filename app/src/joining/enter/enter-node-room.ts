import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import type { NodeRoomDescriptor } from '../../../../lib/home-node/descriptor.ts';
import { isClockRefused } from '../../../../lib/home-node/request-error.ts';
import { WRONG_CLOCK } from '../../../../lib/room/errors.ts';
import type { Desk } from '../../../../lib/session/keeper/desk.ts';
import type { Person } from '../../account/person.ts';
import type { NodeEnd } from '../../home-node/access-tracker.ts';
import type { NodeRoom } from '../../home-node/node-room.ts';
import type { NodeRooms } from '../../home-node/node-rooms.ts';
import { shareDesk } from '../../home-node/shared-desk.ts';
import type { JoinedHome, RoomContext } from '../../open/room-context.ts';
import type { RoomStage } from '../../open/room-stage.ts';
import type { RoomEnd } from '../../room/endings/room-ended.ts';
import type { Status } from '../../shell/status-line.ts';
import { endOfHome } from '../link/end-at-node.ts';

export type EnterNodeRoomNeeds = {
  readonly nodes: Pick<NodeRooms, 'open'>;
  readonly person: Pick<Person, 'records' | 'account'>;
  readonly stage: Pick<RoomStage, 'close' | 'shown'>;
  desk(roomId: string): Desk;
  showStatus(status: Status): void;
  ended(end: RoomEnd): void;
};

const AWAY = 'Reconnecting to your Quendle node. Your room stays here.';
const BACK = 'Connection to your Quendle node restored.';
const REMOVED = 'You were removed from this room.';
const RESET = 'Room access has been reset. Ask the person managing the room for a fresh invitation.';
const NOT_LET_IN = 'This device no longer has access to the room.';

/** Gives the way into a room on a home node. What becomes of it there, the person hears until they leave. */
export function enterNodeRoom(
  { nodes, person, stage, showStatus, ended, ...needs }: EnterNodeRoomNeeds,
  attempt: Attempt,
  room: RoomContext,
  node: NodeRoomDescriptor,
  participant: string,
): JoinedHome {
  const home: NodeRoom | null = nodes.open(person, node.room, participant);
  if (!home) throw new Error(NOT_LET_IN);
  const life = createLife();
  attempt.opened(life.close);
  room.onClose(life.close);
  const tell = (status: Status) => stage.shown === room && showStatus(status);
  const end = (access: NodeEnd) => {
    const over = endOfHome(home, access);
    if (over) {
      ended(over);
      if (access.state === 'removed') showStatus({ kind: 'problem', text: REMOVED });
    } else if (stage.close(room)) showStatus({ kind: 'problem', text: RESET });
  };
  life.onClose(home.onOver(end));
  const stopHearing = home.onReached((isIn, problem) => {
    if (isIn) tell({ kind: 'done', text: BACK });
    else if (isClockRefused(problem)) tell({ kind: 'problem', text: WRONG_CLOCK });
    else tell({ kind: 'progress', text: AWAY });
  });
  life.onClose(stopHearing);
  life.onClose(home.attend());
  return { room: home, desk: shareDesk(needs.desk(node.room)) };
}
