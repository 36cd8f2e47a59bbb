import { wipe } from '../../crypto/bytes.ts';
import { type Clock, nowSeconds, pause } from '../../flow/clock.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { BoardPerson, BoardRelays, BoardSession, EpochWatch } from '../ports.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import type { RelayPace } from '../relays/budget.ts';
import { ensureCurrentCertificate, ensureSenderInstallation } from '../session/installation.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { resendMisdated, stageSenderBatch } from './batches.ts';
import { retireSenderBatch } from './receipts.ts';
import { createRelayHearing, LONGEST_WAIT_MS, noteRelayAnswers, type RelayStanding, relaysOf } from './relay-health.ts';
import { createSenderTurns } from './sender-turn.ts';
import { holdOfRefusals, type SendingHold } from './sending-hold.ts';
import { createRelayService, type RelayWork } from './serve-relay.ts';

/** Something else that this device does for the board. Gives after how many milliseconds it wants to be asked again. */
export type PassStep = (signal: AbortSignal) => Promise<number | undefined>;

export type SendPassNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly relays: Pick<BoardRelays, 'publish' | 'storedAt'>;
  readonly feed: BoardFeed;
  readonly epochs: EpochWatch;
  readonly clock: Clock;
  readonly pace: RelayPace;
  /** Before anything is signed. */
  readonly repairs?: readonly PassStep[];
  /** Once all edits have gone, in this order. */
  readonly afterwards?: readonly PassStep[];
};

export type PassResult = {
  /** After how many milliseconds there is more to do. */
  readonly againMs?: number;
  readonly held?: SendingHold;
};

const NOT_HEARD: SendingHold = { why: 'silent', reason: 'The board’s relays do not answer' };

/** For relays to open their lines. */
const PATIENCE_MS = 15_000;
const LOOK_AGAIN_MS = 500;
const UNHEARD_AGAIN_MS = 5_000;
const MORE_AGAIN_MS = 1_000;
const KEPT_AGAIN_MS = 5_000;
/** The time until a relay that is away is asked again, even when no one writes. */
const AWAY_AGAIN_MS = 60_000;
/** A relay that takes longer goes on by itself, and the next edits go to the others meanwhile. */
const LONGEST_PASS_MS = 2_000;

/** Sends what waits, and sees to it that the board's relays have it. One pass at a time. */
export function createSendPass(needs: SendPassNeeds): (signal: AbortSignal) => Promise<PassResult> {
  const { session, person, database, relays, feed, epochs, clock, pace, repairs = [], afterwards = [] } = needs;
  const turn = createSenderTurns({ session, person, epochs, clock });
  const isCaughtUp = (relay: string) => feed.isCaughtUp(relay) && epochs.isCaughtUp(relay);
  const hearing = createRelayHearing({ isCaughtUp }, clock);
  const { serve, refusals } = createRelayService({ relays, clock, pace, turn });
  const busy = new Map<string, Promise<void>>();
  let reading: Promise<void> | undefined;
  /** What went wrong beside the passes. The next one fails with it. */
  let failure: { readonly error: unknown } | null = null;
  const failed = (error: unknown) => {
    failure ??= { error };
  };

  function throwFailure(): void {
    const found = failure;
    failure = null;
    if (found) throw found.error;
  }

  /** Asks relays that are away once more. The sender does not wait for one that does not count. */
  function readMissed(signal: AbortSignal): Promise<void> {
    reading ??= feed
      .catchUp({ signal })
      .then(() => {}, failed)
      .finally(() => {
        reading = undefined;
      });
    return reading;
  }

  /** Gives the relays that are there, or null when others have to be heard first and are not. */
  async function hearRelays(signal: AbortSignal): Promise<RelayStanding | null> {
    const until = clock.steadyMs() + PATIENCE_MS;
    for (;;) {
      const { heard, away, awaited } = await turn((step) => noteRelayAnswers(step, hearing));
      if (away.length > 0) void readMissed(signal);
      if (heard.length > 0 && awaited.length === 0) return { heard, away, awaited };
      const isChanged = () =>
        !heard.every(isCaughtUp) ||
        away.some(isCaughtUp) ||
        awaited.some((relay) => hearing.silentMs(relay) >= LONGEST_WAIT_MS);
      // a relay may be away for hours: the disk is not to be busy for as long
      do {
        if (clock.steadyMs() >= until) return null;
        await pause(clock, LOOK_AGAIN_MS);
        signal.throwIfAborted();
        throwFailure();
      } while (!isChanged());
    }
  }

  /** Serves each relay by itself, so that a slow one does not hold up the others. */
  async function serveAll(heard: readonly string[], work: Omit<RelayWork, 'relay'>): Promise<readonly number[]> {
    const waits: number[] = [];
    for (const relay of heard.filter((each) => !busy.has(each))) {
      const keys = { ...work.keys, deviceSecretKey: work.keys.deviceSecretKey.slice() };
      const served = serve({ relay, keys, batchIds: work.batchIds, signal: work.signal })
        .then((waitMs) => void waits.push(waitMs), failed)
        .finally(() => {
          wipe(keys.deviceSecretKey);
          busy.delete(relay);
        });
      busy.set(relay, served);
    }
    let stop = () => {};
    const late = new Promise<void>((resolve) => {
      stop = clock.later(resolve, LONGEST_PASS_MS);
    });
    await Promise.race([Promise.all(busy.values()), late]);
    stop();
    throwFailure();
    return busy.size > 0 ? [...waits, MORE_AGAIN_MS] : waits;
  }

  async function sendEdits(heard: readonly string[], signal: AbortSignal) {
    const { secretKey } = await loadLocalIdentity(database, 'device');
    try {
      const keys = { deviceSecretKey: secretKey, samples: feed.clockSamples() };
      const { batchIds, hasMore } = await turn(async (step) => {
        await resendMisdated(step);
        return stageSenderBatch(step, keys);
      });
      const waits = await serveAll(heard, { batchIds, keys, signal });
      let isKept = false;
      for (const batchId of batchIds) {
        if (!(await turn((step) => retireSenderBatch(step, batchId)))) isKept = true;
      }
      return {
        waits: [...waits, hasMore ? MORE_AGAIN_MS : 0, isKept ? KEPT_AGAIN_MS : 0],
        isEmpty: !isKept && !hasMore,
      };
    } finally {
      wipe(secretKey);
    }
  }

  return async (signal) => {
    await ensureSenderInstallation(session, person.pubkey);
    await ensureCurrentCertificate(session, { person: person.pubkey, now: nowSeconds(clock), epochs });
    await epochs.catchUp(signal);
    const standing = await hearRelays(signal);
    if (!standing) return { againMs: UNHEARD_AGAIN_MS, held: NOT_HEARD };

    const { heard, away } = standing;
    const waits: (number | undefined)[] = [away.length > 0 ? AWAY_AGAIN_MS : undefined];
    for (const repair of repairs) waits.push(await repair(signal));
    const { waits: sending, isEmpty } = await sendEdits(heard, signal);
    waits.push(...sending);
    if (isEmpty) for (const step of afterwards) waits.push(await step(signal));
    const next = waits.filter((wait) => wait !== undefined && wait > 0) as number[];
    const againMs = next.length > 0 ? { againMs: Math.min(...next) } : {};
    if (isEmpty) return againMs;
    const health = await turn(relaysOf);
    const held = holdOfRefusals(
      health.filter(({ relay }) => heard.includes(relay)),
      refusals,
    );
    return held ? { ...againMs, held } : againMs;
  };
}
