import { wipe } from '../../crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveEpoch, isRekeyCandidate, KINDS } from '../../session/kit.ts';
import { forgetRekey, noteObservations, readJournal } from '../epochs/journal.ts';
import { isRekeyWithin } from '../epochs/open-rekey.ts';
import type { BoardRelays } from '../ports.ts';
import type { RelayPace } from '../relays/budget.ts';
import { deliver } from '../relays/deliver.ts';
import { deliveryOf, noteLost, waitFor } from '../relays/deliveries.ts';
import type { KnownKeys } from '../relays/known-board.ts';
import { relaysOf } from '../send/relay-health.ts';
import { ensureSenderInstallation } from '../session/installation.ts';
import { adoptOwnRekey } from './adopt-own.ts';
import { type KeeperChange, keeperChangeOfPlan } from './change.ts';
import {
  type BuildNeeds,
  buildKeeperRekey,
  discardIntent,
  isStale,
  type KeeperIntent,
  readHeldIntent,
  waitingChange,
} from './intent.ts';
import { createKeeperTurns, type KeeperTurn, type RunKeeperTurn } from './keeper-turn.ts';
import { ownerOf, parcelsOf, refusingRelays, targetsOf } from './parcels.ts';
import { judgeOwnRekey, type RaceVerdict } from './race.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

export type PublishNeeds = BuildNeeds & {
  readonly relays: Pick<BoardRelays, 'publish' | 'stored'>;
  readonly pace: RelayPace;
  readonly keys: Pick<KnownKeys, 'learn'>;
};

export type PublishResult =
  | { readonly status: 'none' }
  /** The board is in the new epoch on this device. */
  | { readonly status: 'adopted'; readonly epoch: number }
  /** Another device of the keeper was first. What is left of the change comes after it. */
  | { readonly status: 'lost'; readonly epoch: number; readonly winnerId: string }
  | {
      readonly status: 'not-reached';
      readonly reason: 'offline' | 'check-incomplete' | 'unreturned' | 'unconfirmed';
      readonly retryAfterMs: number;
      /** The relays that take nothing of the new key. */
      readonly refusing: readonly string[];
    };

const AGAIN_MS = 2_000;

type Asked = {
  readonly candidates: readonly NostrEvent[];
  readonly shownBy: readonly string[];
  readonly isWhole: boolean;
};

/** Brings a change of key to the relays, and this device into the epoch that begins with it. Goes on from wherever it was left. */
export const publishKeeperRekey = async (needs: PublishNeeds): Promise<PublishResult> =>
  (await runAttempt(needs.person, (attempt) => publish(attempt, needs))) ?? { status: 'none' };

async function publish(attempt: Attempt, needs: PublishNeeds): Promise<PublishResult> {
  const turn = createKeeperTurns(needs);
  await attempt.step(() => ensureSenderInstallation(needs.session, needs.person.pubkey));
  for (;;) {
    const { change, intent } = await attempt.step(() => turn(prepare));
    if (change) {
      const problem = await buildKeeperRekey(attempt, needs, change, { isAsked: true }).then(() => null, whyNotYet);
      if (problem) return problem;
    } else if (!intent) return { status: 'none' };
    else {
      const result = await carryOut(attempt, needs, turn, intent);
      if (result) return result;
    }
  }
}

/** Null when something else is to be done by now. Throws what more patience would not change. */
function whyNotYet(error: unknown): PublishResult | null {
  const reason = error instanceof KeeperRekeyRefusal ? error.reason : null;
  if (reason === 'cancelled') return null;
  if (reason === 'offline') return { status: 'not-reached', reason, retryAfterMs: AGAIN_MS, refusing: [] };
  if (reason !== 'incomplete-query' && reason !== 'inbox-pending') throw error;
  return { status: 'not-reached', reason: 'check-incomplete', retryAfterMs: AGAIN_MS, refusing: [] };
}

/** Gives what is to be sent, or what is to be prepared first. */
async function prepare(
  turn: KeeperTurn,
): Promise<{ readonly change?: KeeperChange | null; readonly intent?: KeeperIntent }> {
  const intent = await readHeldIntent(turn);
  if (!intent) return { change: waitingChange(turn.counters) };
  return (await isStale(turn, intent)) ? { change: await discardIntent(turn, intent) } : { intent };
}

/** Gives null when it has to be prepared anew. */
async function carryOut(
  attempt: Attempt,
  needs: PublishNeeds,
  turn: RunKeeperTurn,
  intent: KeeperIntent,
): Promise<PublishResult | null> {
  const { clock, relays, pace, keys, isOnline, epochs, feed } = needs;
  const { signal } = attempt;
  const { epoch, secret } = intent;
  const notReached = async (reason: Extract<PublishResult, { status: 'not-reached' }>['reason']) => {
    const found = await attempt.step(() => turn((step) => whereItStands(step, intent)));
    return { status: 'not-reached', reason, ...found } as const;
  };
  if (!isOnline()) return { status: 'not-reached', reason: 'offline', retryAfterMs: AGAIN_MS, refusing: [] };

  if (secret) {
    const next = deriveEpoch({ epoch, secret });
    keys.learn(next);
    wipe(next.key);
  }
  const before = await askRelays(attempt, needs, turn, intent);
  if (!before.isWhole) return notReached('check-incomplete');
  const race = await attempt.step(() => turn((step) => settleRace(step, intent, before)));
  if (race.status === 'blocked') return null;
  if (race.status === 'lost') return { status: 'lost', epoch, winnerId: race.winner.id };

  const { parcels, targets } = await attempt.step(() =>
    turn(async (step) => {
      const current = (await readHeldIntent(step)) ?? intent;
      return { parcels: parcelsOf(current), targets: targetsOf(current, step) };
    }),
  );
  await attempt.step(deliver(parcels, targets, ownerOf(intent, turn), { relays, clock, pace, signal }));

  const after = await askRelays(attempt, needs, turn, intent);
  const outcome = await attempt.step(() =>
    turn(async (step) => {
      const verdict = await settleRace(step, intent, after);
      if (verdict.status !== 'leads') return verdict;
      const sent = (await readHeldIntent(step))?.sent;
      const isThere = sent && ['record', 'rekey'].every((key) => deliveryOf(sent, key).returnedBy.length > 0);
      if (!isThere) return { status: 'unreturned' } as const;
      if (after.shownBy.length === 0) return { status: 'unconfirmed' } as const;
      await adoptOwnRekey(step);
      return { status: 'adopted' } as const;
    }),
  );
  if (outcome.status === 'blocked') return null;
  if (outcome.status === 'lost') return { status: 'lost', epoch, winnerId: outcome.winner.id };
  if (outcome.status !== 'adopted') return notReached(outcome.status);
  await attempt.step(() => epochs.catchUp(signal));
  await attempt.step(() => feed.catchUp({ signal }));
  return { status: 'adopted', epoch };
}

/** What rekeys the relays hold now. They may have lost one that they had. */
async function askRelays(
  attempt: Attempt,
  { relays }: PublishNeeds,
  turn: RunKeeperTurn,
  { rekey, epoch }: KeeperIntent,
): Promise<Asked> {
  const { activity, counting } = await attempt.step(() =>
    turn(async (step) => ({
      activity: step.activity,
      counting: (await relaysOf(step)).filter((row) => row.counting).map(({ relay }) => relay),
    })),
  );
  const { authority, roomId, rekeySince: since } = activity;
  const found = new Map<string, NostrEvent>();
  const shownBy = new Set<string>();
  const filter = {
    kinds: [KINDS.ROOM_REKEY],
    authors: [authority],
    '#d': [roomId],
    ...(since !== undefined && { since }),
  };
  const take = (event: NostrEvent, relay?: string) => {
    if (!isRekeyCandidate(event, { authority, roomId }) || !isRekeyWithin(event)) return;
    found.set(event.id, event);
    if (event.id === rekey.id && relay) shownBy.add(relay);
  };
  const { eosed } = await attempt.step(relays.stored([filter], take, attempt.signal));
  const candidates = [...found.values()];
  await attempt.step(() =>
    turn(async (step) => {
      const { boardId, person, device } = step.activity;
      await noteObservations(step, { boardId, person, device }, { rekeys: candidates, records: [] });
      const intent = await readHeldIntent(step);
      if (intent?.epoch !== epoch) return;
      const sent = noteLost(
        intent.sent,
        'rekey',
        eosed.filter((relay) => !shownBy.has(relay)),
        step.nowMs,
      );
      if (sent === intent.sent) return;
      await step.rows.put('keeperRekeys', { ...intent, sent });
      step.save({});
    }),
  );
  const isWhole = counting.length > 0 && counting.every((relay) => eosed.includes(relay));
  return { candidates, shownBy: [...shownBy], isWhole };
}

/** Judges the own rekey, and gives it up where another one has won. What it was for is remembered. */
async function settleRace(turn: KeeperTurn, { rekey, epoch }: KeeperIntent, asked: Asked): Promise<RaceVerdict> {
  const { rows, activity, now, save } = turn;
  const { boardId, person, device, authority, roomId, epochKeys: parent } = activity;
  const owner = { boardId, person, device };
  const intent = await readHeldIntent(turn);
  if (intent?.epoch !== epoch) return { status: 'blocked' };
  const heard = (await readJournal(turn, owner))?.rekeys ?? [];
  const candidates = [...asked.candidates, ...heard];
  const isShown = asked.shownBy.length > 0;
  const verdict = judgeOwnRekey({ own: rekey, candidates, isShown, source: { authority, roomId }, parent });
  if (verdict.status === 'blocked') await discardIntent(turn, intent);
  if (verdict.status === 'lost') {
    const winnerId = verdict.winner.id;
    await rows.put('keeperRekeys', { ...intent, phase: 'lost', lost: { at: now, winnerId } });
    await forgetRekey(turn, owner, rekey.id);
    await noteObservations(turn, owner, { rekeys: [verdict.winner], records: [] });
    save({ keeperRekeyHold: { epoch, intentId: null, change: keeperChangeOfPlan(intent.plan), redo: true } });
  }
  return verdict;
}

async function whereItStands(turn: KeeperTurn, before: KeeperIntent) {
  const intent = (await readHeldIntent(turn)) ?? before;
  const targets = targetsOf(intent, turn);
  const waits = targets.map((relay) => waitFor(intent.sent, relay, turn.nowMs)).filter((ms) => ms > 0);
  return {
    retryAfterMs: waits.length > 0 ? Math.min(...waits) : AGAIN_MS,
    refusing: refusingRelays(intent, targets),
  };
}
