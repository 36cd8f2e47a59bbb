import type { Duty, DutyResult } from '../upkeep/duties.ts';
import { followRecordChange } from './find-board.ts';
import { type MoveNeeds, resumeBoardRelayChange } from './move.ts';
import type { MovingRelays } from './moving-relays.ts';
import { inspectBoardReach } from './reach.ts';

/** Nothing is sent before a newer record is followed. */
const LOOK_AGAIN_MS = 20_000;

/** Listens where the board lies, and has it arrive where its keeper moves it. */
export const createRelaysDuty = (
  needs: MoveNeeds & {
    readonly relays: MovingRelays;
    readonly isKeeper: boolean;
    /** Edits that waited for a newer record may leave. */
    followed(): void;
  },
): Duty => ({
  name: 'relays',
  needs: [],
  lane: 'relays',
  async run(signal): Promise<DutyResult> {
    const { session, person, clock, relays, isKeeper, followed } = needs;
    const change = await followRecordChange({ ...needs, signal });
    const { relays: addresses } = await inspectBoardReach({ session, person: person.pubkey, clock });
    relays.moveTo(addresses);
    if (change.status === 'installed') followed();
    if (isKeeper) await resumeBoardRelayChange(needs);
    const isUnsupported = change.status === 'held' && change.reason === 'record-unsupported';
    const isPast = change.status === 'installed';
    const show = isUnsupported ? 'record-unsupported' : isPast ? null : undefined;
    return { again: LOOK_AGAIN_MS, ...(show !== undefined && { show }) };
  },
});
