import { pause } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardRelays } from '../ports.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import type { RelayPace } from '../relays/budget.ts';
import type { BoardActivity } from '../session/activity.ts';
import type { BoardRows } from '../store/rows.ts';
import type { RelayRow, SignedRow } from '../store/sent-rows.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { type RepairNeeds, repairTurn } from './needs.ts';
import { changePeerSync, readPeerSync } from './peer-sync.ts';
import { createRest } from './rest.ts';

export type GiveBackNeeds = RepairNeeds & {
  readonly relays: Pick<BoardRelays, 'publish' | 'storedAt'>;
  readonly pace: RelayPace;
};

type Offer = { readonly eventId: string; readonly relay: string };
type OthersEdit = Extract<SignedRow, { readonly origin: 'remote' }>;

/** The number of offers that are remembered, so that no relay is offered the same again. */
const MOST_OFFERS = 8192;
/** Relays give the events whole, so they are asked for a few at a time. */
const MOST_ASKED = 200;

/** Gives relays back what others wrote and they have lost. */
export function createGiveBack(needs: GiveBackNeeds) {
  const { relays, pace } = needs;
  let waiting: readonly Offer[] = [];

  /** Each event is offered to each relay once. */
  const authorise = ({ eventId, relay }: Offer): Promise<{ event: NostrEvent; epoch: number } | null> =>
    repairTurn(needs, ['signed'], async ({ turn, activity, now }) => {
      const { rows } = turn;
      const offers = (await readPeerSync(rows, activity.boardId, activity.epoch))?.offers ?? [];
      const row = await rows.get('signed', eventId);
      const isCounting = (await countingRelays(rows, activity)).some((each) => each.relay === relay);
      const mark = `${eventId}:${relay}`;
      if (!row || !isInDocument(row, activity.epoch) || !isCounting || offers.includes(mark)) return null;
      await changePeerSync(turn, now, { offers: [...offers, mark].slice(-MOST_OFFERS) });
      return { event: row.event, epoch: row.epoch };
    });

  async function give(offer: Offer, signal: AbortSignal): Promise<void> {
    const { relay } = offer;
    const found = await authorise(offer);
    if (!found) return;
    const { event, epoch } = found;
    // an edit may have gone there meanwhile
    for (let ms = pace.take(relay, 'other'); ms > 0; ms = pace.take(relay, 'other')) await pause(needs.clock, ms);
    const { status } = await relays.publish(relay, event, signal);
    if (status === 'returned') await receiveUpdateEvent(needs, event, { epoch, relay, isVerified: true });
  }

  /** Finds the events that the relay never had, or has lost. One that does not answer gets nothing. */
  async function findLost(relay: string, eventIds: readonly string[], signal: AbortSignal): Promise<readonly Offer[]> {
    const held = new Set<string>();
    for (let from = 0; from < eventIds.length; from += MOST_ASKED) {
      const ids = eventIds.slice(from, from + MOST_ASKED);
      const { eosed } = await relays.storedAt(relay)([{ ids }], ({ id }) => void held.add(id), signal);
      if (!eosed.includes(relay)) return [];
    }
    return eventIds.filter((id) => !held.has(id)).map((eventId) => ({ eventId, relay }));
  }

  return {
    /** Looks for events that another member lacks for long. `lacked` is that member's state vector. */
    async look(lacked: StateVector, signal: AbortSignal): Promise<void> {
      const { activity, now, counting, found } = await repairTurn(
        needs,
        ['signed'],
        async ({ turn, activity, now }) => {
          const counting = await countingRelays(turn.rows, activity);
          await changePeerSync(turn, now, { offeredAt: now });
          const found = (await turn.rows.all('signed')).filter((row) => isInDocument(row, activity.epoch));
          return { activity, now, counting, found };
        },
      );
      const rest = createRest(needs.clock);
      const isNeeded = createNeedCheck(activity, lacked, now);
      const eventIds: string[] = [];
      for (const row of found) {
        await rest();
        if (isNeeded(row)) eventIds.push(row.eventId);
      }
      waiting = (await Promise.all(counting.map(({ relay }) => findLost(relay, eventIds, signal)))).flat();
    },

    /** Edits of this device go first, since a relay takes only so much in a minute. So this may go on for long. */
    async send(signal: AbortSignal): Promise<void> {
      while (waiting.length > 0) {
        const late: Offer[] = [];
        for (const offer of waiting) {
          signal.throwIfAborted();
          if (pace.peek(offer.relay, 'other') > 0) late.push(offer);
          else await give(offer, signal);
        }
        waiting = late;
        if (late.length > 0) await pause(needs.clock, Math.min(...late.map(({ relay }) => pace.peek(relay, 'other'))));
      }
    },
  };
}

export async function countingRelays(
  rows: BoardRows,
  { relays, epoch }: Pick<BoardActivity, 'relays' | 'epoch'>,
): Promise<readonly RelayRow[]> {
  const isCounting = ({ relay, counting, receiverEpochs }: RelayRow) =>
    counting && relays.includes(relay) && receiverEpochs.includes(epoch);
  return (await rows.all('relays')).filter(isCounting);
}

const isInDocument = (row: SignedRow, epoch: number): row is OthersEdit =>
  row.origin === 'remote' && row.epoch === epoch && (row.status === 'applied' || row.status === 'covered');

/** Tells which events bring something that is not in `lacked`. */
function createNeedCheck(
  { boardId, epochKeys: epoch, rekeyCreatedAt }: BoardActivity,
  lacked: StateVector,
  now: number,
) {
  const scope = boardScope(epoch, boardId, 'update');
  const expected = { kind: BOARD_UPDATE_KIND, boardId, epoch, scope, rekeyCreatedAt, now, isVerified: true } as const;
  return ({ event }: OthersEdit): boolean => {
    const checked = checkBoardEvent(event, expected);
    if (checked.status !== 'accepted' || checked.type !== 'u') return false;
    const { device, payload } = checked;
    return payload.k.some((k) => {
      const client = deriveClientId(boardId, device, k);
      const end = payload.ranges ? (payload.ranges.get(client)?.end ?? 0) : Number.POSITIVE_INFINITY;
      return end > (lacked.get(client) ?? 0);
    });
  };
}
