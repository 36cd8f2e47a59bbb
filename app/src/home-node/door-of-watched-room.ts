import type { Clock } from '../../../lib/flow/clock.ts';
import type { NodeAsk } from '../../../lib/home-node/ask.ts';
import { LONGEST_WAIT_SECONDS } from '../../../lib/home-node/wrap.ts';
import type { NodeDoor } from './keep-node-room.ts';

/**
 * The door of a room that nobody has open. Whoever knocks there waits: their question lies on the node, and once the person opens the
 * room, it stands on a card there. `knocked` gives what is to be called when it is over.
 */
export function doorOfWatchedRoom(clock: Clock, knocked: (guest: NodeAsk) => () => void): NodeDoor & { close(): void } {
  let stopTelling: (() => void) | null = null;
  let quietUntil = Number.NEGATIVE_INFINITY;
  /** The guest of whom the person was told. */
  let told: string | null = null;

  function close(): void {
    stopTelling?.();
    stopTelling = null;
  }

  return {
    async ask(guest) {
      // whoever has the link can knock a hundred times, under a hundred names, and each time for a second
      if (clock.steadyMs() < quietUntil) return false;
      quietUntil = clock.steadyMs() + LONGEST_WAIT_SECONDS * 1000;
      close();
      told = guest.id;
      const takeBack = knocked(guest);
      const stopWaiting = clock.later(close, guest.expiresAt * 1000 - clock.nowMs());
      stopTelling = () => {
        stopWaiting();
        takeBack();
      };
      return false;
    },
    settled({ id }) {
      if (id === told) close();
    },
    close,
  };
}
