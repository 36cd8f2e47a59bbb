import type { BoardRelays } from '../ports.ts';
import { createRelayPace } from '../relays/budget.ts';
import { startDuties } from '../upkeep/duties.ts';
import { type GiveBackNeeds, giveBackHistory } from './give-back.ts';

type ClosedNeeds = Omit<GiveBackNeeds, 'relays' | 'pace'> & { readonly relays: BoardRelays };

const DAY_MS = 24 * 60 * 60 * 1000;
const LOOK_AGAIN_MS = 60_000;

/**
 * Looks after what is left of a closed board, for as long as it is open for reading. A member who was away learns of its end from relays
 * alone, and would write on for nobody when these have lost the event. Closes the relays with the board.
 */
export function keepClosed({ session, person, clock, relays }: ClosedNeeds): void {
  session.onClose(relays.close);
  const pace = createRelayPace(clock);
  const giveBack = {
    name: 'give back',
    needs: [],
    lane: 'relays',
    async run() {
      const isWhole = await giveBackHistory({ session, person, clock, relays, pace });
      return { again: isWhole ? DAY_MS : LOOK_AGAIN_MS };
    },
  } as const;
  startDuties([giveBack], { life: session, clock, has: () => true, show() {} });
}
