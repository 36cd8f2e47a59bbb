import { part } from '../../../../lib/flow/parts.ts';
import { roomCall } from '../../calls/room-parts.ts';
import { storageOfGroup } from '../../files/room-parts.ts';
import { followMove } from '../../home-node/move/move-room.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { byId } from '../../shell/page-elements.ts';
import { showMovingLine } from '../bar/moving-line.tsx';
import { waysIntoRoom } from '../host.ts';
import { followRoomFacts } from './room-facts.ts';

export const roomFacts = storageOfGroup.by((room) => followRoomFacts(room, waysIntoRoom.of(room).renewLink));

/** Follows the room when its keeper moves it to their node. */
export const roomMove = part('move of a room', (room: OpenRoom) => {
  const { stage, showStatus } = room.page;
  const call = roomCall.of(room);
  const ways = waysIntoRoom.of(room);
  const move = followMove(room, {
    authoritySk: () => ways.endKeys()?.authoritySk ?? null,
    isOnCall: () => call.own !== null || call.isStarting,
    reopen(link, text) {
      const tell = () => showStatus({ kind: 'done', text });
      if (stage.shown !== room) {
        stage.close(room);
        tell();
        return;
      }
      ways.reopen(link);
      const next = stage.shown;
      // a status that is shown earlier goes as the person comes in
      next?.on('phase', () => next.phase.at === 'joined' && stage.shown === next && tell());
    },
  });
  room.onClose(call.onChange(move.callChanged));
  showMovingLine(room, byId('roomMove'), move);
  return move;
});
