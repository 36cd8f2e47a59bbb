import { growingWait } from '../../flow/growing-wait.ts';
import type { BoardRelays } from '../ports.ts';
import { startDuties } from '../upkeep/duties.ts';
import { type GiveBackNeeds, giveBackHistory } from './give-back.ts';

type ClosedNeeds = Omit<GiveBackNeeds, 'relays'> & { readonly relays: BoardRelays };

const DAY_MS = 24 * 60 * 60 * 1000;
/** For a relay that does not answer. It may have closed down for good. */
const AWAY_AGAIN = { firstMs: 60_000, longestMs: DAY_MS, spread: 0 };

/**
 * Looks after what is left of a closed board, for as long as it is open for reading. A member who was away learns of its end from relays
 * alone, and would write on for nobody when these have lost the event. Closes the relays with the board.
 */
export function keepClosed({ session, person, clock, relays, pace }: ClosedNeeds): void {
  session.onClose(relays.close);
  let tries = 0;
  const giveBack = {
    name: 'give back',
    needs: [],
    lane: 'relays',
    async run() {
      const isWhole = await giveBackHistory({ session, person, clock, relays, pace });
      if (!isWhole) return { again: growingWait(AWAY_AGAIN, tries++, () => 0) };
      tries = 0;
      return { again: DAY_MS };
    },
  } as const;
  startDuties([giveBack], { life: session, clock, has: () => true, show() {} });
}
