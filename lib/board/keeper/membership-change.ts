import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { parseEpochInvitationLink } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { CHANGE_STORES, installRecordChange, judgeRecordChange } from '../epochs/install-change.ts';
import { noteObservations } from '../epochs/journal.ts';
import type { BoardRelays, BoardSession, EpochWatch } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { endpointsAt } from '../record/installed-record.ts';
import type { RelayPace } from '../relays/budget.ts';
import { deliver, type Parcel, type ParcelOwner } from '../relays/deliver.ts';
import {
  type Deliveries,
  deliveryOf,
  NOTHING_SENT,
  noteAnswer,
  noteSending,
  refusesForGood,
  waitFor,
} from '../relays/deliveries.ts';
import { BoardHeldError } from '../session/errors.ts';
import { deviceKey, signedAt } from '../session/installation.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { BoardRows } from '../store/rows.ts';
import { prepareBoardInvitation } from './invitation.ts';
import type { KeeperTurn, RunKeeperTurn } from './keeper-turn.ts';
import { checkpointOf } from './link-event.ts';
import { isOnItsWay, readMove } from './move-journal.ts';
import { signBoardRecord } from './sign-record.ts';

/** The latest record by which the keeper changed who may be on the board, without a new key. Dates are whole seconds. */
export type MembershipChange = {
  readonly epoch: number;
  readonly device: string;
  /** The record that held before. */
  readonly sourceId: string;
  readonly record: { readonly inner: NostrEvent; readonly outer: NostrEvent };
  /** Set when everyone may join by a new link again: the event that it opens, and the end of the link for asking. */
  readonly invitation?: { readonly welcome: NostrEvent; readonly retirement: NostrEvent };
  /** Further relays on which askers may wait for the record. */
  readonly alsoTo: readonly string[];
  readonly installedAt?: number;
  readonly sent: Deliveries;
};

/** What the next record is to say. */
export type MembershipWish = { readonly admit: readonly string[] } | 'link-mode';

const MOST_PLACES = 16;

const rowId = (boardId: string) => `keeper:membership:${boardId}`;

/** Null when there is none, or when the board has gone on without it. */
export async function readMembershipChange({ rows, activity, current }: KeeperTurn): Promise<MembershipChange | null> {
  const change = await readMembershipRow(rows, activity.boardId);
  if (change?.epoch !== activity.epoch || change.device !== activity.device) return null;
  return [change.sourceId, change.record.inner.id].includes(current.event.id) ? change : null;
}

/** Signs the record, and keeps it until relays have it. Throws why that can't be now. */
export async function stageMembershipChange(
  turn: KeeperTurn,
  epochs: EpochWatch,
  wish: MembershipWish,
): Promise<MembershipChange> {
  const { rows, counters, activity, keeper, current, now, save } = turn;
  const { boardId, epoch, epochKeys, person, device, credential, certificate } = activity;
  const before = await readMembershipChange(turn);
  if (before && before.installedAt === undefined) {
    throw new Error('Another membership change is waiting for its signed readback');
  }
  const move = await readMove(rows, boardId);
  if (move && isOnItsWay(move, epoch)) throw new Error('A relay change is waiting for its signed readback');
  const hold = await epochs.hold(turn);
  if (hold) throw new BoardHeldError(hold);
  if (counters.keeperRekeyHold) throw new BoardHeldError({ reason: 'keeper-rekey', epoch: epoch + 1 });
  if (!certificate) throw new Error('Current board subkey certificate is absent');
  const at = Math.max(now, signedAt(counters, now), current.event.created_at, current.sent.created_at);
  if (isAhead(at, now)) throw new Error('Membership clock is ahead');

  const { authoritySecretKey } = keeper;
  const { secretKey: deviceSecretKey } = await deviceKey(rows);
  try {
    const { body: changed, invitation } =
      wish === 'link-mode' ? await openToLink(turn, at) : { body: admit(current.body, wish.admit, at) };
    const body = { ...changed, seq: changed.seq + 1, prev: current.event.id };
    const keys = { authoritySecretKey, deviceSecretKey, epoch: epochKeys, credential, certificate };
    const { inner, outer } = signBoardRecord({ ...keys, body, at });
    const judged = await judgeRecordChange(turn, [{ epoch, event: outer }], { person, now: at });
    const isNext = judged.status === 'follows' && judged.after.event.id === inner.event.id;
    if (!isNext) throw new Error('Membership record does not verify as the next current record');
    const change: MembershipChange = {
      epoch,
      device,
      sourceId: current.event.id,
      record: { inner: inner.event, outer },
      ...(invitation && { invitation }),
      alsoTo: invitation ? await placesOfAskers(turn) : [],
      sent: NOTHING_SENT,
    };
    await writeRow(rows, boardId, change);
    save({ lastSignedAt: Math.max(at, signedAt(counters, at)) });
    return change;
  } finally {
    for (const secret of [deviceSecretKey, authoritySecretKey, keeper.epochZeroSecret]) wipe(secret);
  }
}

/** Takes back the record that lists newcomers, to be made anew with the others. Gives false when a relay may have it. */
export async function withdrawAdmission(turn: KeeperTurn): Promise<boolean> {
  const change = await readMembershipChange(turn);
  if (!change || change.installedAt !== undefined || change.invitation) return true;
  if (deliveryOf(change.sent, 'record').possiblyPublishedTo.length > 0) return false;
  await turn.rows.device.delete(rowId(turn.activity.boardId));
  return true;
}

/** The relays on which people ask to come in: those of the board, those in their link, and those that the board has left. */
export async function placesOfAskers({
  rows,
  activity,
  current: { body },
  now,
}: KeeperTurn): Promise<readonly string[]> {
  const left = (await readMove(rows, activity.boardId))?.left ?? [];
  const places = [
    ...endpointsAt(body, 'relays', now),
    ...parseEpochInvitationLink(body.invite).relays,
    ...left.filter(({ until }) => until > now).map(({ relay }) => relay),
  ];
  return [...new Set(places)].slice(0, MOST_PLACES);
}

type CarryNeeds = {
  readonly session: BoardSession;
  readonly person: { readonly pubkey: string };
  readonly clock: Clock;
  readonly pace: RelayPace;
  openRelays(addresses: readonly string[]): BoardRelays;
  /** The board goes on with it. Other relays may take a while. */
  installed(): Promise<void>;
};

/** Brings the record to the relays, and has the board go on with it once one of them has it. Says whether more is to be sent. */
export async function carryOutMembershipChange(
  attempt: Attempt,
  needs: CarryNeeds,
  turn: RunKeeperTurn,
): Promise<boolean> {
  const { clock, pace, openRelays, installed } = needs;
  const read = () =>
    attempt.step(() =>
      turn(async (step) => {
        const change = await readMembershipChange(step);
        return { change, places: endpointsAt(step.current.body, 'relays', step.now) };
      }),
    );
  let { change, places } = await read();
  if (!change || isDelivered(change, places)) return false;
  const targets = [...new Set([...places, ...change.alsoTo])].slice(0, MOST_PLACES);
  const relays = openRelays(targets);
  const send = (parcels: readonly Parcel[], owner: ParcelOwner) =>
    attempt.step(deliver(parcels, targets, owner, { relays, clock, pace, signal: attempt.signal }));
  let isInstalling = false;

  async function goOn(): Promise<void> {
    const { change: found, places: now } = await read();
    const isThere = found && deliveryOf(found.sent, 'record').returnedBy.some((relay) => now.includes(relay));
    if (!isThere || found.installedAt !== undefined || isInstalling) return;
    isInstalling = true;
    try {
      if (await install(attempt, needs, found)) await installed();
    } finally {
      isInstalling = false;
    }
  }

  try {
    const owner = ownerOf(change, turn);
    await send([parcelOf(change, 'record')], {
      authorise: owner.authorise,
      async record(key, relay, answer) {
        await owner.record(key, relay, answer);
        if (answer.status === 'returned') await goOn();
      },
    });
    await goOn();
    ({ change, places } = await read());
    if (change?.installedAt !== undefined && change.invitation) {
      // the board is never without any link
      const after = { key: 'welcome', from: 'same' } as const;
      await send([parcelOf(change, 'welcome'), { ...parcelOf(change, 'retirement'), after }], owner);
      ({ change, places } = await read());
    }
  } finally {
    relays.close();
  }
  return change !== null && !isDelivered(change, places);
}

function admit(body: BoardRecordBody, people: readonly string[], at: number): BoardRecordBody {
  const listed = new Set(body.members.map(({ p }) => p));
  const added = people.filter((p) => !listed.has(p)).map((p) => ({ p, since: at, via: 'approved' }) as const);
  return { ...body, members: [...body.members, ...added].sort((a, b) => (a.p < b.p ? -1 : 1)) };
}

async function openToLink({ rows, activity, keeper, current: { body } }: KeeperTurn, at: number) {
  if (body.mode !== 'approve') throw new Error('This board already uses a join link');
  const { boardId, epoch, roomId } = activity;
  const row = await rows.get('epochs', epoch);
  const stash = (await rows.get('boards'))?.stash;
  if (!row || stash?.epoch !== epoch) throw new Error('The present key of the board is not here');
  const { link, welcome, retirement } = prepareBoardInvitation({
    authoritySecretKey: keeper.authoritySecretKey,
    roomId,
    boardId,
    created: body.created,
    checkpoint: checkpointOf(row),
    current: { epoch, secret: stash.secret },
    base: body.invite.slice(0, body.invite.indexOf('#')),
    relays: body.relays,
    previous: parseEpochInvitationLink(body.invite).invitation,
    at,
  });
  wipe(stash.secret);
  if (!retirement) throw new Error('Request link retirement is absent');
  return { body: { ...body, mode: 'link', invite: link } as const, invitation: { welcome, retirement } };
}

/** Gives false when the board has to wait with it, or has gone on without it. */
async function install(
  attempt: Attempt,
  { session, person, clock }: CarryNeeds,
  { epoch, record }: MembershipChange,
): Promise<boolean> {
  const { boardId, device } = session;
  const owner = { boardId, person: person.pubkey, device };
  return attempt.step(() =>
    session.turn(CHANGE_STORES, async (turn) => {
      const found = await readMembershipRow(turn.rows, boardId);
      if (found?.record.outer.id !== record.outer.id || turn.counters.currentEpoch !== epoch) return false;
      const now = nowSeconds(clock);
      await noteObservations(turn, owner, { rekeys: [], records: [{ epoch, event: record.outer }] });
      const { status } = await installRecordChange(turn, owner, now);
      // what the session follows may have been quicker
      if (status === 'held') return false;
      await writeRow(turn.rows, boardId, { ...found, installedAt: now });
      return true;
    }),
  );
}

const eventsOf = ({ record, invitation }: MembershipChange): ReadonlyMap<string, NostrEvent> =>
  new Map([['record', record.outer], ...Object.entries(invitation ?? {})]);

const parcelOf = ({ sent }: MembershipChange, key: string): Parcel => ({
  key,
  returnedBy: deliveryOf(sent, key).returnedBy,
});

function isDelivered(change: MembershipChange, places: readonly string[]): boolean {
  const has = (key: string, relay: string) => {
    const delivery = deliveryOf(change.sent, key);
    return delivery.returnedBy.includes(relay) || refusesForGood(delivery, relay);
  };
  const keys = [...eventsOf(change).keys()];
  return change.installedAt !== undefined && places.every((relay) => keys.every((key) => has(key, relay)));
}

function ownerOf({ record }: MembershipChange, turn: RunKeeperTurn): ParcelOwner {
  const step = <T>(work: (found: MembershipChange, turn: KeeperTurn) => Promise<T>, otherwise: T) =>
    turn(async (step) => {
      const found = await readMembershipChange(step);
      return found?.record.outer.id === record.outer.id ? work(found, step) : otherwise;
    });
  return {
    authorise: (key, relay) =>
      step<Awaited<ReturnType<ParcelOwner['authorise']>>>(
        async (found, { rows, activity, nowMs }) => {
          const event = eventsOf(found).get(key);
          const wait = waitFor(found.sent, relay, nowMs);
          if (!event || wait > 0) return { wait: event ? wait : null };
          await writeRow(rows, activity.boardId, { ...found, sent: noteSending(found.sent, key, relay) });
          return { event };
        },
        { wait: null },
      ),
    record: (key, relay, answer) =>
      step<void>(
        (found, { rows, activity, nowMs }) =>
          writeRow(rows, activity.boardId, { ...found, sent: noteAnswer(found.sent, key, relay, answer, nowMs) }),
        undefined,
      ),
  };
}

/** The latest one, whatever has become of the board since. */
export const readMembershipRow = async ({ device }: BoardRows, boardId: string): Promise<MembershipChange | null> =>
  ((await device.get(rowId(boardId)))?.change as MembershipChange | undefined) ?? null;

const writeRow = ({ device }: BoardRows, boardId: string, change: MembershipChange): Promise<void> =>
  device.put({ id: rowId(boardId), change } satisfies DeviceRow);
