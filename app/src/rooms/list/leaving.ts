import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { leaveSavedRoom } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';

/** How members leave rooms that stay in their list. */
export type Leaving = {
  leave(roomId: string): void;
  /** Whether the person has left the room although that is not written yet. */
  isLeaving(roomId: string): boolean;
  /** Stops trying to write that the person has left, because they are in the room again. */
  isBack(roomId: string): void;
};

export type LeavingNeeds = {
  readonly records: PersonStore;
  readonly clock: Clock;
  /** The life of the person at this window. */
  readonly life: Pick<Life, 'onClose'>;
  say(status: Status): void;
  /** Called when a leave was written after all. */
  changed(): void;
};

const AGAIN_MS = 5000;
const NOT_KEPT =
  'You have left the room, but this device has no space left to keep that. Make space on its disk before you close Quendle, ' +
  'or you are in the room again at the next start.';
const KEPT = 'This device has space again, and has kept that you left the room.';

export function createLeaving({ records, clock, life, say, changed }: LeavingNeeds): Leaving {
  /** The rooms whose leave is not written yet, each with the way to stop trying. */
  const waiting = new Map<string, () => void>();

  function stop(roomId: string): void {
    waiting.get(roomId)?.();
    waiting.delete(roomId);
  }

  function isWritten(roomId: string): boolean {
    try {
      leaveSavedRoom(records, roomId);
      return true;
    } catch (error) {
      if (!waiting.has(roomId)) console.warn('That somebody has left a room could not be saved:', error);
      return false;
    }
  }

  function tryAgain(roomId: string): void {
    if (!isWritten(roomId)) return;
    stop(roomId);
    say({ kind: 'done', text: KEPT });
    changed();
  }

  life.onClose(() => {
    for (const roomId of [...waiting.keys()]) stop(roomId);
  });
  return {
    leave(roomId) {
      if (waiting.has(roomId) || isWritten(roomId)) return;
      waiting.set(
        roomId,
        every(clock, AGAIN_MS, () => tryAgain(roomId)),
      );
      say({ kind: 'problem', text: NOT_KEPT });
    },
    isLeaving: (roomId) => waiting.has(roomId),
    isBack: stop,
  };
}
