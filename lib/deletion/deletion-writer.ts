import { type Clock, pause } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RelayFailure } from '../nostr/relay-client.ts';
import type { RelayPool } from '../nostr/relay-pool.ts';
import { isRateLimited } from '../nostr/relay-texts.ts';
import { DELETION_KIND } from './deletion-request.ts';

/**
 * `accepted`: the relay promised to delete the events, but may keep them. `unanswered`: it is unknown whether the relay has the
 * request. `unsent`: the request never reached it, perhaps because it asked for a pause.
 */
export type DeletionStatus = 'accepted' | 'refused' | 'unanswered' | 'unsent';

export type DeletionAnswer = {
  readonly relay: string;
  readonly status: DeletionStatus;
  /** The relay's own text, which may be empty. */
  readonly detail: string;
};

/** Sends relays requests to delete events. A request that could not be sent is left for a later run. */
export interface PublicDeletionWriter {
  /** Sends the request to each relay, one after the other. The promise never rejects because of a relay. */
  publish(relays: readonly string[], request: NostrEvent): Promise<readonly DeletionAnswer[]>;
}

export type DeletionWriterNeeds = {
  readonly pool: Pick<RelayPool, 'publishQuietly'>;
  readonly clock: Clock;
  /** No further request is sent once it aborts. */
  readonly signal: AbortSignal;
};

/** Relays accept about this many events from one device. */
const PACE_MS = 1000;
/** The pauses between attempts at a relay that asked for a pause or hung up. */
const PAUSES_MS = [5000, 15_000, 60_000];
const LONGEST_DETAIL = 400;

export function createDeletionWriter({ pool, clock, signal }: DeletionWriterNeeds): PublicDeletionWriter {
  const turns = new Map<string, Promise<DeletionAnswer>>();
  /** Relays that are not tried again in this run, which may have a thousand requests. */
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
