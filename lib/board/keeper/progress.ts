import { nowSeconds } from '../../flow/clock.ts';
import { JOURNAL_STORES } from '../epochs/journal.ts';
import type { BoardTurn } from '../ports.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import { deliveryOf } from '../relays/deliveries.ts';
import { type KeeperChange, keeperChangeOfPlan } from './change.ts';
import { type BuildNeeds, isUnsent, type KeeperIntent, readIntent, recordOf, waitingChange } from './intent.ts';
import { isOnItsWay, readMove } from './move-journal.ts';
import { refusingRelays } from './parcels.ts';

/** How far a change of the board's key has come, on the device that makes it. */
export type KeyProgress = {
  readonly change: KeeperChange;
  readonly stage: KeyStage;
  /** The relays that are to have the new key. */
  readonly relays: readonly string[];
  /** Those of the relays that take nothing of the new key. */
  readonly refusing: readonly string[];
  /** When all of these refuse: relays that the board uses since the key was prepared, and that have it. */
  readonly addedOnly: readonly string[];
  /** How many relays have the new key. `retired` counts those that know that the old link has ended. */
  readonly reached: number;
  readonly retired: number;
  /** Relays that have been silent for a month. */
  readonly silent: readonly string[];
  /** A relay that counts has still to say what it holds. */
  readonly isWaiting: boolean;
  /** Whether the key was prepared days ago. */
  readonly isOld: boolean;
  /** The board is about to use other relays. */
  readonly isMoving: boolean;
  /** How often it has done so since. */
  readonly moves: number;
};

export type KeyStage =
  /**
   * The keeper has asked for the change. It may have been prepared before, until a member changed the board, or the keeper's other device
   * its key.
   */
  | 'preparing'
  | 'preparing-again'
  | 'redoing'
  /** The change is prepared, and no relay can have the key yet. */
  | 'prepared'
  | 'sending'
  /** A relay may have the key. */
  | 'sent'
  /** A relay has all that others need. */
  | 'switching'
  /** Another device of the keeper was first, and this one has still to follow. */
  | 'beaten'
  /** The board has the new key here. */
  | 'adopted'
  | 'beaten-later';

type ProgressNeeds = Pick<BuildNeeds, 'session' | 'epochs' | 'feed' | 'clock'>;

const OLD_SECONDS = 6 * 24 * 60 * 60;

/** Null when there is none, or when nothing has been heard of it for long. */
export const inspectKeyProgress = ({ session, epochs, feed, clock }: ProgressNeeds): Promise<KeyProgress | null> =>
  session.turn([...JOURNAL_STORES, 'keeperRekeys', 'relays'], async (turn) => {
    const { rows, counters } = turn;
    const { currentEpoch, keeperRekeyHold: hold } = counters;
    const intent = await readIntent(rows, hold?.epoch ?? currentEpoch);
    const stage = stageOf(turn, intent);
    if (!stage) return null;
    const isPrepared = intent !== undefined && intent.phase !== 'lost';
    const now = nowSeconds(clock);
    const move = await readMove(rows, session.boardId);
    const standing = await rows.all('relays');
    const isHeard = (relay: string) => feed.isCaughtUp(relay) && epochs.isCaughtUp(relay);
    const isRival = stage === 'adopted' && (await epochs.hold(turn))?.reason === 'competing-epoch';
    return {
      // earlier versions did not write down for what a key was to be prepared
      change: isPrepared ? keeperChangeOfPlan(intent.plan) : (waitingChange(counters) ?? { kind: 'replace-link' }),
      stage: isRival ? 'beaten-later' : stage,
      ...(isPrepared ? readDelivery(intent, await currentRelays(turn), now) : NOT_SENT),
      isWaiting: standing.some(({ relay, counting }) => counting && !isHeard(relay)),
      isMoving: move !== null && isOnItsWay(move, currentEpoch),
    };
  });

function stageOf({ counters: { keeperRekeyHold: hold } }: BoardTurn, intent?: KeeperIntent): KeyStage | null {
  if (!hold) return intent?.phase === 'adopted' ? 'adopted' : null;
  if (intent?.phase === 'lost') return 'beaten';
  if (!hold.intentId || !intent) return hold.redo ? 'redoing' : hold.isAgain ? 'preparing-again' : 'preparing';
  if (isUnsent(intent)) return intent.phase === 'built' ? 'prepared' : 'sending';
  const isThere = PARTS.every((key) => deliveryOf(intent.sent, key).returnedBy.length > 0);
  return isThere ? 'switching' : 'sent';
}

/** Without one of these no device can follow. */
const PARTS = ['record', 'rekey'];

const NOT_SENT = {
  relays: [],
  refusing: [],
  addedOnly: [],
  reached: 0,
  retired: 0,
  silent: [],
  isOld: false,
  moves: 0,
} as const;

function readDelivery(intent: KeeperIntent, current: readonly string[], now: number) {
  const { sent, invitation, phase, rekey, bridges = [], answeredBy = [], finishedAt } = intent;
  const has = (key: string) => (relay: string) => deliveryOf(sent, key).returnedBy.includes(relay);
  const planned = endpointsAt(recordOf(intent), 'relays', now);
  const relays = phase === 'adopted' ? current : planned;
  const isRefused = planned.length > 0 && refusingRelays(intent, planned).length === planned.length;
  return {
    relays,
    refusing: refusingRelays(intent, relays),
    addedOnly: isRefused ? current.filter((relay) => !planned.includes(relay) && has('rekey')(relay)) : [],
    reached: relays.filter((relay) => PARTS.every((key) => has(key)(relay))).length,
    retired: invitation.retirement ? relays.filter(has('retirement')).length : relays.length,
    silent: finishedAt === undefined ? [] : relays.filter((relay) => !answeredBy.includes(relay)),
    isOld: phase !== 'adopted' && now - rekey.created_at > OLD_SECONDS,
    moves: bridges.length,
  };
}

async function currentRelays({ rows, counters: { currentEpoch } }: BoardTurn): Promise<readonly string[]> {
  const records = await rows.get('records', currentEpoch);
  const epoch = await rows.get('epochs', currentEpoch);
  return (records && epoch && readCurrentRecord(records, epoch)?.body.relays) ?? [];
}
