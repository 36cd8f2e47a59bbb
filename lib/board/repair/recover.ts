import * as Y from 'yjs';
import { nowSeconds, pause } from '../../flow/clock.ts';
import { once } from '../../flow/once.ts';
import { messageOf } from '../../message-of.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import { createRelayHearing, LONGEST_WAIT_MS } from '../send/relay-health.ts';
import type { ActivityAllowances } from '../session/activity.ts';
import { WriterHoldError } from '../session/errors.ts';
import { ensureSenderInstallation } from '../session/installation.ts';
import type { SnapshotReadInput } from '../snapshot/read-input.ts';
import type { ReadSnapshot, SnapshotReadOutcome } from '../snapshot/read-snapshot.ts';
import { foldUnsentIds } from './fold.ts';
import { countingRelays, createGiveBack, type GiveBackNeeds } from './lacked-events.ts';
import { type LostEditsNeeds, sendLostEdits } from './lost-edits.ts';
import { OWN_CLOCK, type RepairNeeds, type RepairStep, repairTurn } from './needs.ts';
import type { LagReason, PeerNote } from './peer-standing.ts';
import { changePeerSync, createPeerInspector, PEER_STORES } from './peer-sync.ts';
import { type ReconcileResult, reconcilePeerSnapshot, SnapshotMissingError } from './reconcile.ts';
import { resumePeerReoffer } from './reoffer.ts';
import { readSnapshotPolicy, vectorOf } from './snapshot-policy.ts';
import { followWaitingIntents } from './waiting.ts';

export type RecoveryNeeds = GiveBackNeeds &
  LostEditsNeeds & {
    readonly feed: Pick<BoardFeed, 'catchUp' | 'isCaughtUp'>;
    readSnapshot(input: SnapshotReadInput, signal: AbortSignal): Promise<SnapshotReadOutcome>;
    /** The document was built anew. */
    onRepair?(result: ReconcileResult): void;
    /** How this device stands with the others, after each comparison. */
    onCompared?(found: PeerRecovery): void;
  };

export type PeerRecovery =
  | { readonly status: 'healthy' }
  | { readonly status: 'repairing'; readonly step: 'refetch' | 'reload' }
  /** Nothing that this device can do has helped. */
  | { readonly status: 'w3'; readonly reason: LagReason }
  | { readonly status: 'waiting-snapshot' };

const LOOK_AGAIN_MS = 60_000;
/** Others say what they have once an hour at most. */
const LONGEST_PAUSE_MS = 3_600_000;
const DAY_MS = 24 * 3_600_000;
/** The pause after a relay has not said whether it has lost edits. */
const UNANSWERED_MS = 600_000;

/** Keeps a device in step with the others on a board. */
export function createRecovery(needs: RecoveryNeeds) {
  const { session, clock, person, feed, epochs, onRepair, onCompared } = needs;
  const inspect = createPeerInspector();
  const giveBack = createGiveBack(needs);
  const waiting = followWaitingIntents(needs);
  const hearing = createRelayHearing(feed, clock);
  let isComparing = false;
  /** How often in a row a whole snapshot was read in vain. */
  let fruitless = 0;
  let lookedForLost: { readonly noteAt: number; readonly againMs: number } | null = null;

  async function rebuild(snapshot: ReadSnapshot | null, how = {}): Promise<void> {
    const result = await reconcilePeerSnapshot(needs, snapshot, how);
    if (result.waiting > 0) waiting.expect();
    onRepair?.(result);
  }

  /** Reads everything that relays hold. It does not wait longer than the sender does for one that is down. */
  async function readAll(signal: AbortSignal, allow?: ActivityAllowances): Promise<void> {
    await epochs.catchUp(signal);
    try {
      await feed.catchUp({ full: true, signal });
    } catch (error) {
      // lost edits are the reason for this reading
      const isExpected = allow === OWN_CLOCK && (error as Partial<Error> | null)?.name === 'OwnClockRepairError';
      if (!isExpected) throw error;
    }
    const relays = await repairTurn(needs, [], ({ turn, activity }) => countingRelays(turn.rows, activity), allow);
    const silent = relays.filter(({ relay }) => !hearing.isHeard(relay));
    const isAwaited = silent.some(({ relay }) => hearing.silentMs(relay) < LONGEST_WAIT_MS);
    if (isAwaited || silent.length === relays.length) throw new Error('Not all of the board’s relays answer');
  }

  /** Null when there is none. */
  async function readSnapshot(signal: AbortSignal, allow?: ActivityAllowances): Promise<ReadSnapshot | null> {
    const input = await repairTurn(needs, [], readInput, allow);
    const counting = input.counting.filter(hearing.isHeard);
    const outcome = await needs.readSnapshot({ ...input, counting }, signal);
    if (outcome.status === 'incomplete') throw new Error('Peer snapshot query is incomplete');
    return outcome.status === 'found' ? outcome.snapshot : null;
  }

  async function runPeerSync(signal: AbortSignal): Promise<PeerRecovery> {
    await resumePeerReoffer(needs);
    const { step, reason, snapshotId, lacked, keeperLacks } = await repairTurn(needs, PEER_STORES, inspect);
    if (lacked) await giveBack.look(lacked, signal);
    if (keeperLacks) await lookForLost(keeperLacks, signal);
    if (step === 'none') {
      fruitless = 0;
      return { status: 'healthy' };
    }
    if (step === 'refetch') {
      await readAll(signal);
      const now = nowSeconds(clock);
      await session.turn(['device'], (turn) => changePeerSync(turn, now, { fullAt: now, caughtUpAt: now }));
      return { status: 'repairing', step };
    }
    if (step === 'look') return look(signal);
    fruitless += 1;
    const snapshot = await readSnapshot(signal);
    const isKnown = snapshot === null || snapshotId === idOf(snapshot);
    if (step === 'w3' && reason && isKnown) return { status: 'w3', reason };
    if (!snapshot) return { status: 'waiting-snapshot' };
    await rebuild(snapshot);
    fruitless = 0;
    return { status: 'repairing', step: 'reload' };
  }

  /** Takes the newest snapshot if it has more than this device. */
  async function look(signal: AbortSignal): Promise<PeerRecovery> {
    const snapshot = await readSnapshot(signal);
    const isNews = await session.turn(['device'], async (turn) => {
      const has = (client: number, clock: number) => Y.getState(turn.doc.store, client) >= clock;
      if (snapshot && ![...snapshot.vector].every(([client, clock]) => has(client, clock))) return true;
      await changePeerSync(turn, nowSeconds(clock), { lookedAt: nowSeconds(clock) });
      return false;
    });
    if (!isNews) return { status: 'healthy' };
    await rebuild(snapshot);
    return { status: 'repairing', step: 'reload' };
  }

  /** Relays may lose edits at any time, so they are asked once a day, and when the keeper has been there again. */
  async function lookForLost({ at, sv }: PeerNote, signal: AbortSignal): Promise<void> {
    if (lookedForLost?.noteAt === at && clock.steadyMs() < lookedForLost.againMs) return;
    const found = await sendLostEdits(needs, sv, signal);
    const pauseMs = found === 'none' ? DAY_MS : found === 'unknown' ? UNANSWERED_MS : 0;
    lookedForLost = { noteAt: at, againMs: clock.steadyMs() + pauseMs };
  }

  /** Compares this board with those of others, and takes the next step when they differ for long. One run at a time. */
  const recoverPeerSync = (signal: AbortSignal): Promise<PeerRecovery> =>
    once(session, 'peer recovery', () => runPeerSync(signal));

  async function compare(signal: AbortSignal): Promise<void> {
    isComparing = true;
    try {
      const found = await recoverPeerSync(signal);
      onCompared?.(found);
      await giveBack.send(signal);
    } catch (error) {
      if (!signal.aborted) console.warn('boards: this device could not compare its board with others:', error);
    }
    await pause(clock, Math.min(LOOK_AGAIN_MS * 2 ** fruitless, LONGEST_PAUSE_MS));
    isComparing = false;
  }

  return {
    recoverPeerSync,

    /** For a sender's pass, before it signs. */
    async foldIds(): Promise<undefined> {
      await foldUnsentIds(needs, person.pubkey);
    },

    /** For a sender's pass, once all edits have gone. New ones don't wait for it. */
    async keepInStep(signal: AbortSignal): Promise<number> {
      if (!isComparing) void compare(signal);
      return LOOK_AGAIN_MS;
    },

    /** Finds edits of this device that it has lost, so that it can write again. Gives null, or why that has to wait. */
    async recoverOwnClock(signal: AbortSignal): Promise<string | null> {
      try {
        await ensureSenderInstallation(session, person.pubkey, { writerHold: true });
        await readAll(signal, OWN_CLOCK);
        if (await foldWhenComplete(needs)) return null;
        const snapshot = await readSnapshot(signal, OWN_CLOCK);
        await rebuild(snapshot, { ownClock: true });
        return null;
      } catch (error) {
        signal.throwIfAborted();
        if (error instanceof SnapshotMissingError || error instanceof WriterHoldError) return messageOf(error);
        throw error;
      }
    },
  };
}

async function readInput({ turn, activity, now }: RepairStep): Promise<SnapshotReadInput> {
  const { keeper, anchor, cuts } = await readSnapshotPolicy(turn, activity);
  const counting = await countingRelays(turn.rows, activity);
  const { person, relays, servers } = activity;
  const frozenCuts = cuts.map((cut) => ({ epoch: cut.epoch, sv: vectorOf(cut) }));
  return { anchor, keeper, person, relays, counting: counting.map(({ relay }) => relay), servers, frozenCuts, now };
}

/** Perhaps nothing was lost: then this device can simply go on. */
async function foldWhenComplete(needs: RepairNeeds): Promise<boolean> {
  try {
    return await foldUnsentIds(needs, needs.person.pubkey);
  } catch (error) {
    if (error instanceof WriterHoldError && error.reason === 'last-id-catchup') return false;
    throw error;
  }
}

/** The id of a snapshot: the lowest of its events' ids. */
const idOf = ({ parts }: ReadSnapshot): string | undefined => parts.map(({ id }) => id).sort()[0];
