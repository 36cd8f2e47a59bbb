import type { Duty, DutyResult } from '../upkeep/duties.ts';
import { followRecordChange } from './find-board.ts';
import { type MoveNeeds, resumeBoardRelayChange } from './move.ts';
import type { MovingRelays } from './moving-relays.ts';
import { inspectBoardReach } from './reach.ts';

/** Nothing is sent before a newer record is followed. */
const LOOK_AGAIN_MS = 5_000;

/** Listens where the board lies, and has it arrive where its keeper moves it. */
export const createRelaysDuty = (
  needs: MoveNeeds & { readonly relays: MovingRelays; readonly isKeeper: boolean },
): Duty => ({
  name: 'relays',
  needs: [],
  lane: 'relays',
  async run(signal): Promise<DutyResult> {
    const { session, person, clock, relays, isKeeper } = needs;
    const change = await followRecordChange({ ...needs, signal });
    const { relays: addresses } = await inspectBoardReach({ session, person: person.pubkey, clock });
    relays.moveTo(addresses);
    if (isKeeper) await resumeBoardRelayChange(needs);
    const isUnsupported = change.status === 'held' && change.reason === 'record-unsupported';
    return { again: LOOK_AGAIN_MS, ...(isUnsupported && { show: 'record-unsupported' }) };
  },
});
