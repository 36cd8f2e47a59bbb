import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { type KeeperIntent, readIntent, recordOf } from '../keeper/intent.ts';
import { isOnItsWay, moveStatus, readMove } from '../keeper/move-journal.ts';
import { refusingRelays } from '../keeper/parcels.ts';
import type { BoardSession } from '../ports.ts';
import { endpointsAt } from '../record/installed-record.ts';
import { MOST_BRIDGES } from './build-move.ts';

/** Whether the board should go to other relays, because those that it has don't take its new key. */
export type RelayWayOut = {
  readonly why: 'all-refusing' | 'some-refusing' | 'refusing-after' | 'relay-silent' | null;
  /** Why it can't move now. */
  readonly blocked?: 'change-refused' | 'change-in-flight' | 'board-held' | 'bridge-full';
};

const NOTHING: RelayWayOut = { why: null };

/** Looks at the latest change of key that this device has made. */
export const inspectRelayWayOut = (session: BoardSession, clock: Clock): Promise<RelayWayOut> =>
  session.turn(['device', 'keeperRekeys'], async ({ rows, counters }) => {
    const { currentEpoch, keeperRekeyHold } = counters;
    const intent = await readIntent(rows, keeperRekeyHold?.epoch ?? currentEpoch);
    const why = intent ? whyOf(intent, nowSeconds(clock)) : null;
    if (!intent || !why) return NOTHING;
    const move = await readMove(rows, session.boardId);
    if (move && isOnItsWay(move, currentEpoch)) {
      const status = moveStatus(move, clock);
      const isRefused = status.status === 'publishing' && status.isRefused;
      return { why, blocked: isRefused ? 'change-refused' : 'change-in-flight' };
    }
    if (counters.epochEntry || counters.repairPending) return { why, blocked: 'board-held' };
    const isFull = intent.phase !== 'adopted' && (intent.bridges?.length ?? 0) >= MOST_BRIDGES;
    return isFull ? { why, blocked: 'bridge-full' } : { why };
  });

function whyOf(intent: KeeperIntent, now: number): RelayWayOut['why'] {
  const { phase, answeredBy = [], finishedAt } = intent;
  const next = recordOf(intent);
  if (phase === 'built' || phase === 'publishing') {
    const relays = endpointsAt(next, 'relays', now);
    const refusing = refusingRelays(intent, relays);
    if (refusing.length === relays.length) return 'all-refusing';
    return refusing.length > 0 ? 'some-refusing' : null;
  }
  if (phase !== 'adopted') return null;
  if (refusingRelays(intent, next.relays).length > 0) return 'refusing-after';
  const isSilent = finishedAt !== undefined && next.relays.some((relay) => !answeredBy.includes(relay));
  return isSilent ? 'relay-silent' : null;
}
