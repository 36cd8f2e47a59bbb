import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { CHANGE_STORES, installRecordChange } from '../epochs/install-change.ts';
import { noteObservations } from '../epochs/journal.ts';
import { createKeeperTurns, type KeeperTurnNeeds } from '../keeper/keeper-turn.ts';
import {
  type BoardMove,
  heldKey,
  isOnItsWay,
  type MoveStatus,
  moveStatus,
  ownerOfMove,
  parcelOf,
  readMove,
  relaysLeft,
  seedKey,
  writeMove,
} from '../keeper/move-journal.ts';
import { checkRelayAdmission, RelaySizeAdmissionError } from '../link/admission.ts';
import type { BoardRelays } from '../ports.ts';
import { deliver } from '../relays/deliver.ts';
import { deliveryOf } from '../relays/deliveries.ts';
import { createSenderTurns } from '../send/sender-turn.ts';
import { BoardHeldError, WriterHoldError } from '../session/errors.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import { GATE_STORES } from '../snapshot/gate.ts';
import { createSnapshotWriter, type SnapshotWriterNeeds } from '../snapshot/write-snapshot.ts';
import { buildMove, type MoveRefusal, planMove } from './build-move.ts';
import type { RelayChange } from './change.ts';

export type MoveNeeds = KeeperTurnNeeds &
  Omit<SnapshotWriterNeeds, 'relays'> & {
    readonly isOnline: () => boolean;
    /** Opens relays: those after a move are others than those before. The caller closes them. */
    openRelays(addresses: readonly string[]): BoardRelays;
  };

export type MoveResult =
  | MoveStatus
  | {
      readonly status: 'refused';
      readonly reason: MoveRefusal['reason'] | 'offline' | 'admission';
      readonly places?: readonly string[];
      readonly graceUntil?: number;
    };

const SWEEP_SECONDS = 24 * 60 * 60;

/** Has the board go to other relays and file servers. Gives null when the person has changed meanwhile. */
export const changeBoardRelays = async (needs: MoveNeeds, change: RelayChange): Promise<MoveResult | null> =>
  (await runAttempt(needs.person, (attempt) => begin(attempt, needs, change))) ?? null;

/** Goes on with a move from wherever it was left, and tells those that were away. Null when there is nothing to do. */
export const resumeBoardRelayChange = async (needs: MoveNeeds): Promise<MoveStatus | null> =>
  (await runAttempt(needs.person, (attempt) => carryOut(attempt, needs))) ?? null;

async function begin(attempt: Attempt, needs: MoveNeeds, change: RelayChange): Promise<MoveResult | null> {
  const { session, person, epochs, clock, fetch, isOnline } = needs;
  if (!isOnline()) return { status: 'refused', reason: 'offline' };
  const turn = createKeeperTurns(needs);
  try {
    await attempt.step(() => ensureSenderInstallation(session, person.pubkey));
    const sender = { person: person.pubkey, now: nowSeconds(clock), epochs };
    await attempt.step(() => ensureCurrentCertificate(session, sender));
    const planned = await attempt.step(() => turn((step) => planMove(step, epochs, change)));
    if ('refusal' in planned) return { status: 'refused', ...planned.refusal };
    const { relays: added } = planned.plan.added;
    if (added.length > 0) {
      await attempt.step(checkRelayAdmission(added, { fetch, clock, signal: attempt.signal }));
    }
    const built = await attempt.step(() => turn((step) => buildMove(step, epochs, change)));
    if ('reason' in built) return { status: 'refused', ...built };
  } catch (error) {
    if (error instanceof RelaySizeAdmissionError) {
      return { status: 'refused', reason: 'admission', places: error.relays };
    }
    if (isHold(error)) return { status: 'refused', reason: 'board-held' };
    throw error;
  }
  return carryOut(attempt, needs);
}

async function carryOut(attempt: Attempt, needs: MoveNeeds): Promise<MoveStatus | null> {
  const { session, clock, isOnline } = needs;
  const { boardId } = session;
  const read = () =>
    attempt.step(() =>
      session.turn(['device'], async ({ rows, counters }) => {
        const move = await readMove(rows, boardId);
        const isOver = move?.installedAt === undefined && move?.epoch !== counters.currentEpoch;
        return isOver || move?.person !== needs.person.pubkey ? null : move;
      }),
    );
  let move = await read();
  if (!move || !isOnline()) return move && moveStatus(move, clock);

  await publish(attempt, needs, move);
  move = await read();
  const isThere = move && deliveryOf(move.sent, 'record').returnedBy.length > 0;
  if (move && isThere && move.installedAt === undefined) await install(attempt, needs, move);
  move = await read();
  if (move?.installedAt !== undefined) {
    await seed(attempt, needs, move);
    await sweep(attempt, needs, move);
    move = await read();
  }
  return move && moveStatus(move, clock);
}

/** Sends the move to all relays before and after it. */
const publish = (attempt: Attempt, needs: MoveNeeds, move: BoardMove): Promise<void> =>
  send(attempt, needs, move.targets, (relays) =>
    deliver([parcelOf(move, 'record')], move.targets, ownerOfMove(needs.session, needs.clock, move), relays),
  );

async function install(attempt: Attempt, { session, person, clock }: MoveNeeds, { record }: BoardMove): Promise<void> {
  const { boardId, device } = session;
  const owner = { boardId, person: person.pubkey, device };
  await attempt.step(() =>
    session.turn(CHANGE_STORES, async (turn) => {
      const move = await readMove(turn.rows, boardId);
      if (move?.record.outer.id !== record.outer.id || !isOnItsWay(move, turn.counters.currentEpoch)) return;
      const now = nowSeconds(clock);
      await noteObservations(turn, owner, { rekeys: [], records: [{ epoch: move.epoch, event: record.outer }] });
      const result = await installRecordChange(turn, owner, now);
      // what the session follows may have been quicker
      const isInstalled = result.status === 'installed' || result.status === 'none';
      if (!isInstalled) throw new Error(`The board cannot go on with its own move: ${result.reason}`);
      await writeMove(turn.rows, boardId, { ...move, installedAt: now });
    }),
  );
}

/** Gives the added relays what newcomers need, the board as it is now among it. */
async function seed(attempt: Attempt, needs: MoveNeeds, move: BoardMove): Promise<void> {
  const { session, clock } = needs;
  const { returnedBy } = deliveryOf(move.sent, 'record');
  const to = move.added.filter((relay) => returnedBy.includes(relay));
  if (to.length === 0) return;
  const parcels = move.seeds.map((event) => parcelOf(move, seedKey(event), { canWait: true }));
  await send(attempt, needs, to, (relays) => deliver(parcels, to, ownerOfMove(session, clock, move), relays));
  if (move.hasSnapshot) return;
  await send(attempt, needs, move.targets, async ({ relays, signal }) => {
    const turn = createSenderTurns(needs, GATE_STORES);
    const writer = createSnapshotWriter({ ...needs, relays }, turn, signal);
    const written = await writer.write('missing').catch((error) => {
      if (isHold(error)) return null;
      throw error;
    });
    if (written?.status !== 'written') return;
    // relays that still lack it get it as any other snapshot
    await session.turn(['device'], async ({ rows }) => {
      const now = await readMove(rows, session.boardId);
      if (now?.record.outer.id === move.record.outer.id) {
        await writeMove(rows, session.boardId, { ...now, hasSnapshot: true });
      }
    });
  });
}

/** Once a day it looks whether devices that were away still find the way, wherever they look. */
async function sweep(attempt: Attempt, needs: MoveNeeds, move: BoardMove): Promise<void> {
  const { session, clock } = needs;
  const now = nowSeconds(clock);
  if (move.sweptAt !== undefined && Math.abs(now - move.sweptAt) < SWEEP_SECONDS) return;
  const records = await attempt.step(() =>
    session.turn(['device', 'records'], async ({ rows }) => {
      const found = await readMove(rows, session.boardId);
      if (found) await writeMove(rows, session.boardId, { ...found, sweptAt: now });
      return new Map((await rows.all('records')).map(({ epoch, held }) => [epoch, held.map(({ event }) => event)]));
    }),
  );
  const owed = [
    ...move.targets.map((relay) => ({ relay, epoch: move.epoch })),
    ...relaysLeft(move, clock).filter(({ relay }) => !move.targets.includes(relay)),
  ];
  for (const { relay, epoch } of owed) {
    const events = records.get(epoch) ?? [];
    if (events.length > 0) await giveBack(attempt, needs, move, relay, events);
  }
}

/** What a relay has lost. One that does not say what it holds gets nothing. */
async function giveBack(
  attempt: Attempt,
  needs: MoveNeeds,
  move: BoardMove,
  relay: string,
  events: readonly NostrEvent[],
): Promise<void> {
  const owner = ownerOfMove(needs.session, needs.clock, move, events);
  await send(attempt, needs, [relay], async (sending) => {
    const found = new Set<string>();
    const ids = events.map(({ id }) => id);
    const { eosed } = await sending.relays.stored([{ ids }], ({ id }) => void found.add(id), sending.signal);
    if (!eosed.includes(relay)) return;
    const lost = events.filter(({ id }) => !found.has(id));
    const parcels = lost.map((event) => ({ key: heldKey(event), returnedBy: [], canWait: true }));
    await deliver(parcels, [relay], owner, sending);
  });
}

const isHold = (error: unknown) => error instanceof BoardHeldError || error instanceof WriterHoldError;

type Sending = Parameters<typeof deliver>[3] & { readonly relays: BoardRelays };

async function send(
  attempt: Attempt,
  { openRelays, clock, pace }: MoveNeeds,
  addresses: readonly string[],
  work: (sending: Sending) => Promise<unknown>,
): Promise<void> {
  const relays = openRelays(addresses);
  try {
    await attempt.step(work({ relays, clock, pace, signal: attempt.signal }));
  } finally {
    relays.close();
  }
}
