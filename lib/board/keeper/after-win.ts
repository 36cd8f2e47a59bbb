import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { deliver } from '../relays/deliver.ts';
import { deliveryOf, refusesForGood } from '../relays/deliveries.ts';
import { relaysOf } from '../send/relay-health.ts';
import { BoardHeldError } from '../session/errors.ts';
import type { RelayRow } from '../store/sent-rows.ts';
import { type KeeperIntent, readIntent, recordOf } from './intent.ts';
import { createKeeperTurns, type KeeperTurn } from './keeper-turn.ts';
import { eventsOf, ownerOf, parcelsOf, targetsOf } from './parcels.ts';
import type { PublishNeeds } from './publish.ts';

export type CompletedRekey =
  /** Nothing is owed any more. */
  | { readonly status: 'complete' }
  | { readonly status: 'pending'; readonly retryAfterMs: number }
  /** A rekey with a lower id has turned up, and all devices follow that. */
  | { readonly status: 'lost-after-adoption' };

const DAY_SECONDS = 24 * 60 * 60;
/** For so long a rival may turn up on a relay that was away. */
const RIVAL_SECONDS = 7 * DAY_SECONDS;
/** A relay that has said nothing for so long has closed down. */
const SILENT_SECONDS = 30 * DAY_SECONDS;
const OWED_AGAIN_MS = 60_000;
const LOOK_AGAIN_MS = 3_600_000;

/** Brings the new link and all else of a change to the relays that still lack it, and watches for rivals. */
export async function completeKeeperRekey(needs: PublishNeeds): Promise<CompletedRekey> {
  try {
    return (await runAttempt(needs.person, (attempt) => complete(attempt, needs))) ?? { status: 'complete' };
  } catch (error) {
    const isBeaten = error instanceof BoardHeldError && error.hold.reason === 'competing-epoch';
    if (isBeaten) return { status: 'lost-after-adoption' };
    throw error;
  }
}

async function complete(attempt: Attempt, needs: PublishNeeds): Promise<CompletedRekey> {
  const { relays, clock, pace, isOnline, epochs } = needs;
  const turn = createKeeperTurns(needs);
  const waits: number[] = [];
  for (const { intent, targets } of await attempt.step(() => turn(listUnfinished))) {
    if (isOnline()) {
      const needsToSend = { relays, clock, pace, signal: attempt.signal };
      const waitMs = await attempt.step(deliver(parcelsOf(intent), targets, ownerOf(intent, turn), needsToSend));
      if (waitMs !== null) waits.push(waitMs);
    }
    const next = await attempt.step(() =>
      turn((step) => finish(step, intent.epoch, targets.filter(epochs.isCaughtUp))),
    );
    if (next > 0) waits.push(next);
  }
  return waits.length > 0 ? { status: 'pending', retryAfterMs: Math.min(...waits) } : { status: 'complete' };
}

async function listUnfinished(turn: KeeperTurn) {
  const intents = (await turn.rows.all('keeperRekeys')) as readonly KeeperIntent[];
  const unfinished = intents.filter(({ phase, finishedAt }) => phase === 'adopted' && finishedAt === undefined);
  return unfinished.map((intent) => ({ intent, targets: targetsOf(intent, turn) }));
}

/** Gives after how many milliseconds to look again, or 0 when nothing is left to do. `heard` have said what rekeys they hold. */
async function finish(turn: KeeperTurn, epoch: number, heard: readonly string[]): Promise<number> {
  const { rows, counters, activity, now, save } = turn;
  const found = await readIntent(rows, epoch);
  if (!found) return 0;
  const answeredBy = [...new Set([...(found.answeredBy ?? []), ...heard])].sort();
  const intent = { ...found, answeredBy };
  const standing = await relaysOf(turn);
  const targets = targetsOf(intent, turn);
  const counting = standing.filter((row) => row.counting && targets.includes(row.relay)).map(({ relay }) => relay);
  const { relays } = recordOf(intent);
  const has = (key: string) => (relay: string) => {
    const delivery = deliveryOf(intent.sent, key);
    const isLeft = !relays.includes(relay);
    return delivery.returnedBy.includes(relay) || (isLeft && refusesForGood(delivery, relay));
  };
  const needed = counting.length > 0 ? counting : targets;
  const isDelivered = [...eventsOf(intent).keys()].every((key) => needed.every(has(key)));
  // newcomers begin with it
  const hasSnapshot = activity.epoch > epoch || counters.snapshotNote?.epoch === epoch;

  const until = Math.max(intent.builtAt, intent.adoptedAt ?? 0) + RIVAL_SECONDS;
  const isAway = (relay: string) => standing.some((row) => row.relay === relay && isSilent(row, now, until));
  const isOver =
    activity.epoch > epoch ||
    (now >= until && heard.length > 0 && targets.every((relay) => answeredBy.includes(relay) || isAway(relay)));
  const isSettled = isDelivered && hasSnapshot;
  if (isSettled && isOver) {
    const { secret: _secret, ...rest } = intent;
    await rows.put('keeperRekeys', { ...rest, finishedAt: now });
    save({});
    return 0;
  }
  if (answeredBy.length !== found.answeredBy?.length) {
    await rows.put('keeperRekeys', intent);
    save({});
  }
  return isSettled ? LOOK_AGAIN_MS : OWED_AGAIN_MS;
}

const isSilent = ({ lastAnsweredAt, changedAt }: RelayRow, now: number, until: number): boolean =>
  now - Math.max(until, lastAnsweredAt ?? Math.floor(changedAt / 1000)) >= SILENT_SECONDS;
