import * as Y from 'yjs';
import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { createSlices } from '../../nostr/slices.ts';
import { parseJson } from '../../parse-json.ts';
import type { BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { attributeCarriedOwners } from '../record/registry.ts';
import { type Deliveries, NOTHING_SENT } from '../relays/deliveries.ts';
import { relaysOf } from '../send/relay-health.ts';
import { WriterFenceError } from '../session/errors.ts';
import { deviceKey, ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { KeeperRekeyRow } from '../store/keeper-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import { type KeeperChange, keeperChangeOfPlan } from './change.ts';
import { type ComposedRekey, composeKeeperRekey } from './compose.ts';
import { findUnreadableRival, type GatheredEvidence, gatherKeeperEvidence } from './evidence.ts';
import { checkKeeperRekeyHold, isUnsentKeeperRekeyIntent } from './hold.ts';
import { createKeeperTurns, type KeeperTurn, type KeeperTurnNeeds } from './keeper-turn.ts';
import { leftOutBy, planKeeperRekey, type RekeyPlan, whyPlanIsStale } from './plan.ts';
import { KeeperRekeyRefusal } from './refusal.ts';
import { peopleWithPendingWork, type ReviewedPlan, reviewPlan } from './review.ts';
import { readRevokedDevices, withRevoked } from './revoked-devices.ts';

/** A change of key that this device has prepared, and how far it has come. Dates are whole seconds. */
export type KeeperIntent = KeeperRekeyRow & {
  readonly builtAt: number;
  readonly plan: RekeyPlan;
  /** Set when this change takes the place of one that another device's change has beaten. */
  readonly redo?: boolean;
  /** The new link, what relays are to hold under it, and the end of the link before. A link for asking can stay. */
  readonly invitation: { readonly link: string; readonly welcome: NostrEvent; readonly retirement?: NostrEvent };
  readonly certificate: NostrEvent;
  readonly credentialId: string;
  /** The next epoch's first record, as the authority signed it and as this device sends it. */
  readonly record: { readonly inner: NostrEvent; readonly outer: NostrEvent };
  /** The records that have moved the board since the key was prepared. */
  readonly bridges?: readonly { readonly inner: NostrEvent; readonly outer: NostrEvent }[];
  readonly owners: readonly (readonly [devicePrefix: string, people: readonly string[]])[];
  /** People who have a device that was not carried over, because edits of it waited here. */
  readonly pendingWork: readonly string[];
  readonly sent: Deliveries;
  readonly adoptedAt?: number;
  /** The relays that have said since then which rekeys they hold. */
  readonly answeredBy?: readonly string[];
  readonly finishedAt?: number;
  readonly lost?: { readonly at: number; readonly winnerId: string };
};

export type BuildNeeds = KeeperTurnNeeds & {
  readonly feed: BoardFeed;
  readonly isOnline: () => boolean;
};

type Begun = {
  readonly evidence: GatheredEvidence;
  readonly plan: RekeyPlan;
  readonly rivalId: string | undefined;
  readonly turn: Pick<KeeperTurn, 'activity' | 'keeper' | 'current'>;
  readonly deviceSecretKey: Uint8Array;
};

/** What a change would do, and to whom. Stores nothing: the keeper may take all the time to read it. */
export const reviewKeeperChange = (needs: BuildNeeds, change: KeeperChange): Promise<ReviewedPlan> =>
  createKeeperTurns(needs)((turn) => review(turn, needs, change));

async function review(turn: KeeperTurn, { feed }: BuildNeeds, change: KeeperChange): Promise<ReviewedPlan> {
  const evidence = await gatherKeeperEvidence(turn, feed.clockSamples());
  return reviewPlan(turn, evidence, plan(evidence, change));
}

/**
 * Stores the change that the keeper has confirmed after reading `reviewed`. If it would leave out other people by now, stores nothing, and
 * gives the new plan for the keeper to read.
 */
export const confirmKeeperChange = (
  needs: BuildNeeds,
  change: KeeperChange,
  reviewed: RekeyPlan,
): Promise<ReviewedPlan | null> =>
  createKeeperTurns(needs)(async (turn) => {
    const next = await review(turn, needs, change);
    const known = new Set(leftOutBy(reviewed));
    if (leftOutBy(next).some((person) => !known.has(person))) return next;
    await request(turn, change);
    return null;
  });

/** Stores the change that the keeper wants. The board's duties carry it out from then on, whatever happens to this window. */
export const requestKeeperChange = ({ turn }: BoardSession, change: KeeperChange): Promise<void> =>
  turn(['keeper', 'keeperRekeys'], (step) => request(step, change));

async function request({ rows, counters, save }: BoardTurn, change: KeeperChange): Promise<void> {
  const epoch = counters.currentEpoch + 1;
  if (!(await rows.get('keeper'))) throw new KeeperRekeyRefusal('invalid-state', 'this device does not keep the board');
  const isFree = checkKeeperRekeyHold(await readUsable(rows, epoch), counters, change) === null;
  if (isFree && !counters.keeperRekeyHold) save({ keeperRekeyHold: { epoch, intentId: null, change } });
}

/**
 * Prepares a change of key, or gives the one that is prepared already. The device remembers from the first moment what the keeper wants:
 * whatever ends this run, the next one goes on with it.
 */
export async function buildKeeperRekey(
  attempt: Attempt,
  needs: BuildNeeds,
  change: KeeperChange,
  /** With `isAsked`, the keeper has asked for the change, and may take it back while it waits for relays. */
  { isAsked = false } = {},
): Promise<KeeperIntent> {
  const { session, person, clock, epochs, feed, isOnline } = needs;
  const turn = createKeeperTurns(needs);
  if (!isOnline()) throw new KeeperRekeyRefusal('offline', 'Removing someone needs a connection');
  await attempt.step(() => ensureSenderInstallation(session, person.pubkey));
  // a key that others wait for and no device can open is a reason to go on
  const moving: EpochWatch = { ...epochs, hold: (step) => epochs.hold(step, { isMoving: true }) };
  const sender = { person: person.pubkey, now: nowSeconds(clock), epochs: moving };
  await attempt.step(() => ensureCurrentCertificate(session, sender));
  await attempt.step(() => epochs.catchUp(attempt.signal));
  await attempt.step(() => feed.catchUp({ signal: attempt.signal }));

  const begun = await attempt.step(() =>
    turn((step) => {
      if (isAsked && !step.counters.keeperRekeyHold) throw new KeeperRekeyRefusal('cancelled');
      return begin(step, change, needs);
    }),
  );
  if ('intentId' in begun) return begun;
  const { activity, keeper, current } = begun.turn;
  const { authoritySecretKey } = keeper;
  const { deviceSecretKey } = begun;
  try {
    const composed = await composeKeeperRekey(
      attempt,
      {
        boardId: activity.boardId,
        roomId: activity.roomId,
        authoritySecretKey,
        deviceSecretKey,
        person,
        epoch: activity.epochKeys,
        credential: activity.credential,
        current,
        plan: begun.plan,
        at: begun.evidence.at,
        rivalId: begun.rivalId,
      },
      createSlices(clock),
    );
    return await attempt.step(() => turn((step) => keep(step, begun, composed)));
  } finally {
    wipe(deviceSecretKey);
    wipe(authoritySecretKey);
  }
}

async function begin(turn: KeeperTurn, change: KeeperChange, needs: BuildNeeds): Promise<Begun | KeeperIntent> {
  const { rows, counters, activity, keeper, current, save } = turn;
  const epoch = activity.epoch + 1;
  const prepared = checkKeeperRekeyHold(await readUsable(rows, epoch), counters, change);
  if (prepared) return prepared;
  const rivalId = await findUnreadableRival(turn);
  const relays = (await relaysOf(turn)).filter(({ counting }) => counting).map(({ relay }) => relay);
  const isWhole = (relay: string) => needs.feed.isCaughtUp(relay) && needs.epochs.isCaughtUp(relay);
  if (relays.length === 0) throw new KeeperRekeyRefusal('incomplete-query', 'no relay is counting');
  if (!relays.every(isWhole)) throw new KeeperRekeyRefusal('incomplete-query', 'catch-up incomplete');

  const evidence = await gatherKeeperEvidence(turn, needs.feed.clockSamples());
  const planned = plan(evidence, change);
  const { redo, isAgain } = counters.keeperRekeyHold ?? {};
  const before = { ...(redo && { redo }), ...(isAgain && { isAgain }) };
  save({ keeperRekeyHold: { epoch, intentId: null, change, keep: planned.keep, ...before } });
  const { secretKey: deviceSecretKey } = await deviceKey(rows);
  return { evidence, plan: planned, rivalId, turn: { activity, keeper, current }, deviceSecretKey };
}

function plan(evidence: GatheredEvidence, change: KeeperChange): RekeyPlan {
  const planned = planKeeperRekey(evidence, change);
  if (!planned.ok) throw new KeeperRekeyRefusal(planned.reason);
  return planned.value;
}

async function keep(turn: KeeperTurn, begun: Begun, composed: ComposedRekey): Promise<KeeperIntent> {
  const { rows, counters, doc, activity, save } = turn;
  const { evidence, plan, rivalId, turn: before } = begun;
  const { boardId, person, device, credential } = activity;
  const { toEpoch: epoch, fromEpoch, members } = plan;
  const hold = counters.keeperRekeyHold;
  const isSame =
    activity.epoch === fromEpoch &&
    activity.recordId === before.activity.recordId &&
    hold?.epoch === epoch &&
    hold.intentId === null &&
    String(hold.keep) === String(plan.keep) &&
    isAtCut(doc, plan) &&
    (await findUnreadableRival(turn)) === rivalId;
  if (!isSame) throw new WriterFenceError();

  const { rekey, certificate, record, secret } = composed;
  const { link, welcome, retirement } = composed.invitation;
  if (!retirement && link !== before.current.body.invite) throw new Error('Rekey invitation has no retirement');
  const people = new Set(members.map(({ p }) => p));
  const { owners } = attributeCarriedOwners(evidence.registry, Number.POSITIVE_INFINITY);
  const intent: KeeperIntent = {
    boardId,
    epoch,
    intentId: crypto.randomUUID(),
    phase: 'built',
    person,
    device,
    builtAt: evidence.at,
    secret,
    plan,
    ...(hold.redo && { redo: true }),
    rekey,
    invitation: { link, welcome, ...(retirement && { retirement }) },
    certificate,
    credentialId: credential.id,
    record: { inner: record.inner.event, outer: record.outer },
    owners: [...owners]
      .filter(([prefix]) => plan.keep.includes(prefix))
      .map(([prefix, each]) => [prefix, each.filter((one) => people.has(one))] as const),
    pendingWork: peopleWithPendingWork(evidence, plan),
    sent: NOTHING_SENT,
  };
  await rows.put('keeperRekeys', intent);
  save({
    keeperRekeyHold: { epoch, intentId: intent.intentId, keep: plan.keep, rekeyId: rekey.id },
    lastSignedAt: Math.max(evidence.at, counters.lastSignedAt ?? 0),
  });
  return intent;
}

const isAtCut = (doc: Y.Doc, { frozen }: RekeyPlan): boolean =>
  frozen.entries.every(([client, clock]) => Y.getState(doc.store, client) === clock);

export const readIntent = async (rows: BoardRows, epoch: number): Promise<KeeperIntent | undefined> =>
  (await rows.get('keeperRekeys', epoch)) as KeeperIntent | undefined;

/** Gives the epoch's intent, unless another device has beaten it: then it is kept only to tell what is left of it. */
async function readUsable(rows: BoardRows, epoch: number): Promise<KeeperIntent | undefined> {
  const intent = await readIntent(rows, epoch);
  return intent?.phase === 'lost' ? undefined : intent;
}

/** The intent that is on its way into the next epoch. */
export async function readHeldIntent({ rows, counters }: Pick<KeeperTurn, 'rows' | 'counters'>) {
  const { keeperRekeyHold: hold } = counters;
  if (!hold?.intentId) return undefined;
  const intent = await readIntent(rows, hold.epoch);
  if (intent?.intentId === hold.intentId) return intent;
  throw new KeeperRekeyRefusal('intent-inconsistent', 'the stored intent and the hold disagree');
}

/** Takes a change of key back, as long as no relay can have the new key. Gives false when it is too late. */
export const cancelKeeperRekey = (needs: KeeperTurnNeeds): Promise<boolean> =>
  createKeeperTurns(needs)(async (turn) => {
    const { rows, counters, save } = turn;
    const intent = await readHeldIntent(turn);
    if (!counters.keeperRekeyHold || (intent && !isUnsent(intent))) return false;
    if (intent) await rows.delete('keeperRekeys', intent.epoch);
    save({ keeperRekeyHold: null });
    return true;
  });

export const isUnsent = ({ phase, sent }: KeeperIntent): boolean =>
  isUnsentKeeperRekeyIntent({ phase, publication: { rekey: sent.events.rekey } });

/** Deletes a prepared intent, and remembers its purpose. Gives the change that is to be prepared anew. */
export async function discardIntent({ rows, save }: KeeperTurn, intent: KeeperIntent): Promise<KeeperChange> {
  const { epoch, plan, redo } = intent;
  const change = keeperChangeOfPlan(plan);
  await rows.delete('keeperRekeys', epoch);
  save({ keeperRekeyHold: { epoch, intentId: null, change, isAgain: true, ...(redo && { redo }) } });
  return change;
}

/** Whether too much has changed since an intent was prepared that has reached no relay. */
export async function isStale({ rows, doc, current, now }: KeeperTurn, intent: KeeperIntent): Promise<boolean> {
  if (!isUnsent(intent)) return false;
  const { plan, builtAt } = intent;
  if (!isAtCut(doc, plan)) return true;
  const next = recordOf(intent);
  const placesOf = ({ relays, servers }: BoardRecordBody) => String([relays, servers]);
  const endpointsChanged = placesOf(next) !== placesOf(current.body);
  const revoked = await readRevokedDevices(rows, intent.boardId, plan.fromEpoch);
  const registry = withRevoked(await rows.all('registry'), revoked);
  return whyPlanIsStale({ plan, builtAt, registry, endpointsChanged }, now) !== null;
}

/** The next epoch's first record. */
export const recordOf = ({ record }: Pick<KeeperIntent, 'record'>): BoardRecordBody =>
  parseJson(record.inner.content) as BoardRecordBody;

/** The change that the keeper wants and that is not prepared yet. */
export const waitingChange = ({
  keeperRekeyHold: hold,
}: Pick<BoardCounters, 'keeperRekeyHold'>): KeeperChange | null =>
  hold?.intentId === null ? ((hold.change as KeeperChange | undefined) ?? null) : null;
