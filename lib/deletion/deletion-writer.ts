import { type Clock, pause } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RelayFailure } from '../nostr/relay-client.ts';
import type { RelayPool } from '../nostr/relay-pool.ts';
import { isRateLimited } from '../nostr/relay-texts.ts';
import { DELETION_KIND } from './deletion-request.ts';

/**
 * `accepted` says no more than that: a relay may keep what it promised to delete. After `unanswered` nobody knows whether it has
 * the request; `unsent` never reached it, also because it asked for a pause.
 */
export type DeletionStatus = 'accepted' | 'refused' | 'unanswered' | 'unsent';

export type DeletionAnswer = {
  readonly relay: string;
  readonly status: DeletionStatus;
  /** In the relay's own words, which may be empty. */
  readonly detail: string;
};

/** Asks relays to delete events. What it could not say to one, a later run has to. */
export interface PublicDeletionWriter {
  /** Asks each of them, one request after the other. Never fails for a relay. */
  publish(relays: readonly string[], request: NostrEvent): Promise<readonly DeletionAnswer[]>;
}

export type DeletionWriterNeeds = {
  readonly pool: Pick<RelayPool, 'publishQuietly'>;
  readonly clock: Clock;
  /** Nothing more is sent once it aborts. */
  readonly signal: AbortSignal;
};

/** Relays take about as many from one device. */
const PACE_MS = 1000;
/** Between the tries of a relay that asked for a pause or hung up. */
const PAUSES_MS = [5000, 15_000, 60_000];
const LONGEST_DETAIL = 400;

export function createDeletionWriter({ pool, clock, signal }: DeletionWriterNeeds): PublicDeletionWriter {
  const turns = new Map<string, Promise<DeletionAnswer>>();
  /** Nobody waits for a relay a thousand times in one run. */
  const givenUp = new Set<string>();

  async function send(relay: string, request: NostrEvent): Promise<DeletionAnswer> {
    let answer: DeletionAnswer = { relay, status: 'unsent', detail: '' };
    for (const wait of [0, ...PAUSES_MS]) {
      if (wait > 0) await pause(clock, wait);
      if (signal.aborted || givenUp.has(relay)) return answer;
      answer = await pool.publishQuietly(relay, request).then(
        () => ({ relay, status: 'accepted' as const, detail: '' }),
        (error) => ({ relay, ...failureOf(error) }),
      );
      if (answer.status === 'accepted' || answer.status === 'refused') return answer;
    }
    givenUp.add(relay);
    return answer;
  }

  async function inTurn(relay: string, request: NostrEvent): Promise<DeletionAnswer> {
    const before = turns.get(relay);
    if (before) await before.then(() => pause(clock, PACE_MS));
    return send(relay, request);
  }

  return {
    publish(relays, request) {
      if (request.kind !== DELETION_KIND) throw new Error('Only requests to delete are sent this way.');
      return Promise.all(
        relays.map((relay) => {
          const answer = inTurn(relay, request);
          turns.set(relay, answer);
          return answer;
        }),
      );
    },
  };
}

function failureOf(error: unknown): Pick<DeletionAnswer, 'status' | 'detail'> {
  const { kind, message } = error instanceof RelayFailure ? error : new RelayFailure('skipped', String(error));
  const detail = message.slice(0, LONGEST_DETAIL);
  if (kind === 'refused') return { status: isRateLimited(message) ? 'unsent' : 'refused', detail };
  return { status: kind === 'publish-timeout' || kind === 'closed' ? 'unanswered' : 'unsent', detail };
}
