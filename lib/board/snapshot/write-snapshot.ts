import { wipe } from '../../crypto/bytes.ts';
import { pause } from '../../flow/clock.ts';
import { MAX_PART_BYTES } from '../encoding/kinds.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { BoardRelays } from '../ports.ts';
import { createDelivery } from '../send/offer-parts.ts';
import type { SendPassNeeds } from '../send/send-pass.ts';
import type { RunSenderTurn } from '../send/sender-turn.ts';
import { prepareSnapshotEnvelope, type SnapshotReference, uploadSnapshotEnvelope } from './blob.ts';
import {
  type CapturedBoard,
  captureRoutineSnapshot,
  keepRoutineSnapshot,
  MAX_INLINE_BYTES,
  offerSnapshotPart,
  type RoutineSnapshot,
  readRoutineSnapshot,
  recordSnapshotPart,
  type SnapshotRefusal,
  type SnapshotTrigger,
  snapshotProgress,
} from './routine.ts';
import { type SignState, signStateOffThread } from './sign-off-thread.ts';
import { recordSnapshotCheck } from './staleness.ts';

export type SnapshotWriterNeeds = Pick<SendPassNeeds, 'session' | 'database' | 'feed' | 'clock' | 'pace'> & {
  readonly relays: Pick<BoardRelays, 'publish'>;
  readonly fetch: typeof fetch;
  readonly sign?: SignState;
};

export type SnapshotWritten =
  | { readonly status: 'waiting'; readonly reason: SnapshotRefusal }
  | {
      readonly status: 'written';
      readonly trigger: SnapshotTrigger;
      /** Newcomers find it. */
      readonly hasArrived: boolean;
      /** All relays have it. */
      readonly isComplete: boolean;
      readonly retryAfterMs?: number;
    };

/** Relays that need a longer pause than this are tried again with the next look at the board. */
const LONGEST_PAUSE_MS = 10_000;

export function createSnapshotWriter(needs: SnapshotWriterNeeds, turn: RunSenderTurn, signal: AbortSignal) {
  const { session, database, relays, feed, clock, pace, fetch, sign = signStateOffThread } = needs;
  const { boardId } = session;
  const deliver = createDelivery({ relays, pace, turn, offer: offerSnapshotPart, record: recordSnapshotPart });

  async function write(trigger: SnapshotTrigger): Promise<SnapshotWritten> {
    const captured = await turn((step) => captureRoutineSnapshot(step, trigger, { samples: feed.clockSamples() }));
    if (typeof captured === 'string') return { status: 'waiting', reason: captured };
    const { activity, state, capturedAt: at } = captured;
    const { secretKey: deviceSecretKey } = await loadLocalIdentity(database, 'device');
    try {
      const blob = await upload(captured, deviceSecretKey);
      if (!blob && state.length > MAX_INLINE_BYTES) return { status: 'waiting', reason: 'too-large' };
      const signed = await sign({ signer: { activity, deviceSecretKey, at }, state, what: 'snapshot', blob });
      signal.throwIfAborted();
      const kept = await turn((step) => keepRoutineSnapshot(step, captured, signed));
      return typeof kept === 'string' ? { status: 'waiting', reason: kept } : await send(kept);
    } finally {
      wipe(deviceSecretKey);
    }
  }

  /** Uploads a large snapshot: on a file server, it takes one event instead of many. */
  async function upload(
    { activity, state }: CapturedBoard,
    deviceSecretKey: Uint8Array,
  ): Promise<SnapshotReference | undefined> {
    const { servers, epochKeys: epoch } = activity;
    if (servers.length === 0 || state.length <= MAX_PART_BYTES) return undefined;
    const prepared = await prepareSnapshotEnvelope(state, { boardId, epoch });
    const device = { boardId, epoch, deviceSecretKey };
    const { reference } = await uploadSnapshotEnvelope(prepared, servers, device, { fetch, clock, signal });
    return reference ?? undefined;
  }

  /** Sends a snapshot, or goes on with one that was signed before. */
  async function send({ relays: to, trigger }: RoutineSnapshot): Promise<SnapshotWritten> {
    const waits = (await Promise.all(to.map(serve))).filter((ms) => ms > 0);
    const { hasArrived, isComplete } = await turn(async ({ rows, activity, now }) => {
      const snapshot = await readRoutineSnapshot(rows, boardId);
      if (!snapshot) return { hasArrived: false, isComplete: false };
      const { capturedAt: newestAt, throughSeq } = snapshot;
      const progress = snapshotProgress(snapshot);
      const check = { epoch: activity.epoch, lastCheckAt: now, newestAt, since: { events: 0, bytes: 0, throughSeq } };
      if (progress.hasArrived) await recordSnapshotCheck(rows, boardId, check);
      return progress;
    });
    return {
      status: 'written',
      trigger,
      hasArrived,
      isComplete,
      ...(waits.length > 0 && { retryAfterMs: Math.min(...waits) }),
    };
  }

  async function serve(relay: string): Promise<number> {
    for (;;) {
      const waitMs = await deliver(relay, signal);
      if (waitMs === 0 || waitMs > LONGEST_PAUSE_MS) return waitMs;
      await pause(clock, waitMs);
    }
  }

  return { write, send };
}
