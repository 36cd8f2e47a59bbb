import type { Clock } from '../../../lib/flow/clock.ts';
import type { NodeAsk } from '../../../lib/home-node/ask.ts';
import type { NodeDoor } from './keep-node-room.ts';

/**
 * The door of a room that nobody has open. Whoever knocks there waits: their question lies on the node, and once the person opens the
 * room, it stands on a card there. `knocked` gives what is to be called when it is over.
 */
export function doorOfWatchedRoom(clock: Clock, knocked: (guest: NodeAsk) => () => void): NodeDoor & { close(): void } {
  let stopTelling: (() => void) | null = null;

  function close(): void {
    stopTelling?.();
    stopTelling = null;
  }

  return {
    async ask(guest) {
      // whoever has the link can knock a hundred times
      if (stopTelling) return false;
      const takeBack = knocked(guest);
      const stopWaiting = clock.later(close, guest.expiresAt * 1000 - clock.nowMs());
      stopTelling = () => {
        stopWaiting();
        takeBack();
      };
      return false;
    },
    settled() {},
    close,
  };
}
