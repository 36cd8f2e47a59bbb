import { wipe } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { parseJson } from '../../parse-json.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { judgeRecordChange } from '../epochs/install-change.ts';
import { type KeeperIntent, readHeldIntent } from '../keeper/intent.ts';
import type { KeeperTurn } from '../keeper/keeper-turn.ts';
import { checkpointOf, signLinkEvent } from '../keeper/link-event.ts';
import { readMembershipChange } from '../keeper/membership-change.ts';
import { type BoardMove, isOnItsWay, type LeftRelay, readMove, writeMove } from '../keeper/move-journal.ts';
import { type RecordParts, type SignedRecord, signBoardRecord } from '../keeper/sign-record.ts';
import type { EpochWatch } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { endpointsAt, openHeldRecords } from '../record/installed-record.ts';
import { resolveRecordChain } from '../record/record-chain.ts';
import { NOTHING_SENT } from '../relays/deliveries.ts';
import { deviceKey, signedAt } from '../session/installation.ts';
import { bridgeRecordBody } from './bridge.ts';
import { type RelayChange, type RelayChangePlan, type RelayChangeRefusal, validateRelayChange } from './change.ts';

export type MoveRefusal = {
  readonly reason:
    | RelayChangeRefusal['reason']
    /** Another record of the board is still on its way. */
    | 'change-in-flight'
    /** The board is changing its key, and can't take this along. */
    | 'board-held'
    | 'bridge-full'
    | 'clock';
} & Omit<RelayChangeRefusal, 'reason'>;

export type PlannedMove = { readonly plan: RelayChangePlan; readonly at: number } | { readonly refusal: MoveRefusal };

const DAY_SECONDS = 24 * 60 * 60;
export const MOST_BRIDGES = 4;
/** For so long, devices that were away find the way where the board was. */
const LEFT_SECONDS = 90 * DAY_SECONDS;
const MOST_LEFT = 128;

/** What would come of a change now. Stores nothing. */
export async function planMove(turn: KeeperTurn, epochs: EpochWatch, change: RelayChange): Promise<PlannedMove> {
  const { rows, counters, activity, current, now } = turn;
  const refuse = (reason: MoveRefusal['reason']) => ({ refusal: { reason } });
  const before = await readMove(rows, activity.boardId);
  if (before && isOnItsWay(before, activity.epoch)) return refuse('change-in-flight');
  const membership = await readMembershipChange(turn);
  if (membership && membership.installedAt === undefined) return refuse('change-in-flight');
  if (await epochs.hold(turn)) return refuse('board-held');
  const intent = await readHeldIntent(turn);
  if (intent?.bridges && intent.bridges.length >= MOST_BRIDGES) return refuse('bridge-full');
  const { event, sent } = current;
  const at = Math.max(now, signedAt(counters, now), event.created_at, sent.created_at);
  if (isAhead(at, now)) return refuse('clock');
  const checked = validateRelayChange(current.body, change, at, await countChanges(turn, at));
  return checked.ok ? { plan: checked.plan, at } : { refusal: checked.refusal };
}

/** Signs the record that moves the board, and keeps it with all that it takes to get there. */
export async function buildMove(
  turn: KeeperTurn,
  epochs: EpochWatch,
  change: RelayChange,
): Promise<BoardMove | MoveRefusal> {
  const planned = await planMove(turn, epochs, change);
  if ('refusal' in planned) return planned.refusal;
  const { plan, at } = planned;
  const { rows, counters, activity, keeper, current, save } = turn;
  const { boardId, epoch, epochKeys, person, device, credential, certificate } = activity;
  if (!certificate) throw new Error('Current board subkey certificate is absent');
  const { relays, servers, grace, added, removed } = plan;
  const { body, event } = current;
  const next: BoardRecordBody = { ...body, seq: body.seq + 1, prev: event.id, relays, servers, grace };
  const { secretKey: deviceSecretKey } = await deviceKey(rows);
  const { authoritySecretKey } = keeper;
  const signer = { authoritySecretKey, deviceSecretKey, credential, at };
  try {
    const signed = signBoardRecord({ ...signer, body: next, epoch: epochKeys, certificate });
    const judged = await judgeRecordChange(turn, [{ epoch, event: signed.outer }], { person, now: at });
    const isNext = judged.status === 'follows' && judged.after.event.id === signed.inner.event.id;
    if (!isNext) throw new Error('Relay change record does not verify as the next current record');

    const intent = await readHeldIntent(turn);
    const bridge = intent && signBridge(intent, plan, signer, [...judged.records.records, signed.inner]);
    if (bridge === 'full') return { reason: 'grace-full' };
    if (bridge) {
      const bridges = [...(intent?.bridges ?? []), { inner: bridge.inner.event, outer: bridge.outer }];
      await rows.put('keeperRekeys', { ...(intent as KeeperIntent), bridges });
    }
    wipe(intent?.secret);

    const before = await readMove(rows, boardId);
    const isLeft = ({ relay, until }: LeftRelay) =>
      until > at && !relays.includes(relay) && !removed.relays.includes(relay);
    const leaving = removed.relays.map((relay) => ({ relay, epoch, until: at + LEFT_SECONDS }));
    const places = [body, next].flatMap((each) => endpointsAt(each, 'relays', at));
    const move: BoardMove = {
      epoch,
      person,
      device,
      record: { inner: signed.inner.event, outer: signed.outer },
      builtAt: at,
      targets: [...new Set(places)],
      added: added.relays,
      seeds: added.relays.length > 0 ? await gatherSeeds(turn, at) : [],
      hasSnapshot: added.relays.length === 0,
      left: [...(before?.left ?? []).filter(isLeft), ...leaving].slice(-MOST_LEFT),
      sent: NOTHING_SENT,
    };
    await writeMove(rows, boardId, move);
    save({ lastSignedAt: Math.max(at, signedAt(counters, at)) });
    return move;
  } finally {
    for (const secret of [deviceSecretKey, authoritySecretKey, keeper.epochZeroSecret]) wipe(secret);
  }
}

/** How many records have changed the board on that day, without the one that began the epoch. */
async function countChanges({ rows, activity }: KeeperTurn, at: number): Promise<number> {
  const epoch = await rows.get('epochs', activity.epoch);
  const records = await rows.get('records', activity.epoch);
  const dayOf = (date: number) => Math.floor(date / DAY_SECONDS);
  const changes = records && epoch ? [...openHeldRecords(records, epoch)] : [];
  return changes.filter(
    ({ event, body }) => body.seq > 0 && event.id !== records?.closingId && dayOf(event.created_at) === dayOf(at),
  ).length;
}

/** The next epoch's first record was signed before the move. This one takes the move along, when that is needed. */
function signBridge(
  { epoch, secret, record, bridges = [], certificate }: KeeperIntent,
  plan: RelayChangePlan,
  signer: Omit<RecordParts, 'body' | 'epoch' | 'certificate'>,
  records: Parameters<typeof resolveRecordChain>[0],
): SignedRecord | 'full' | null {
  const chain = [record, ...bridges].map(({ inner }) => ({
    event: inner,
    body: parseJson(inner.content) as BoardRecordBody,
    frozen: null,
  }));
  const base = chain.at(-1);
  const body = base && bridgeRecordBody(base, plan, signer.at);
  if (!body || body === 'full') return body ?? null;
  if (!secret) throw new Error('The next key of the board is not here');
  const keys = deriveEpoch({ epoch, secret });
  try {
    const bridge = signBoardRecord({ ...signer, body, epoch: keys, certificate });
    const { event } = bridge.inner;
    const { current } = resolveRecordChain([...records, ...chain, bridge.inner], {
      boardId: body.b,
      authority: event.pubkey,
      epoch,
    });
    if (current?.event.id !== event.id) throw new Error('Bridge record would not be the current record of its epoch');
    return bridge;
  } finally {
    wipe(keys.key);
  }
}

/** The invitation in force, the last changes of key and the records since then. */
async function gatherSeeds(
  { rows, activity, keeper, current }: KeeperTurn,
  at: number,
): Promise<readonly NostrEvent[]> {
  const { epoch, roomId } = activity;
  const recent = (await rows.all('epochs')).filter((each) => each.epoch >= epoch - 1);
  const rekeys: NostrEvent[] = [];
  for (const { epoch: each, winnerId } of recent) {
    const own = (await rows.get('keeperRekeys', each))?.rekey;
    const followed = (await rows.get('epochTransitions', each))?.winner;
    const winner = [own, followed].find((event) => event?.id === winnerId);
    if (winner) rekeys.push(winner);
  }
  const records = (await rows.all('records')).filter((each) => each.epoch >= epoch - 1);
  const held = records.flatMap((each) => each.held.map(({ event }) => event));

  const secret = (await rows.get('boards'))?.stash?.secret;
  if (!secret) throw new Error('The present key of the board is not here');
  const present = recent.at(-1);
  const welcome = signLinkEvent({
    body: current.body,
    authoritySecretKey: keeper.authoritySecretKey,
    roomId,
    current: { epoch, secret },
    checkpoint: present ? checkpointOf(present) : null,
    at,
  });
  wipe(secret);
  return [welcome, ...rekeys, ...held];
}
