import type { ArchivePort } from '../chat/archive-port.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { KINDS } from '../room/kinds.ts';
import type { SessionContext } from './session-context.ts';

export type RekeyLineNeeds = {
  readonly transport: Pick<Transport, 'subscribe' | 'connected'>;
  readonly archive: Pick<ArchivePort, 'read'>;
  readonly authority: string;
  /** When the rekey was made that opens an epoch, as far as this device knows. */
  readonly dateOf: (epoch: number) => Seconds | null;
  /** The epoch of this device. */
  readonly epoch: () => number;
  /** Called with rekeys from relays. */
  onRekey(event: NostrEvent): void;
  /** Called with rekeys from this device's archive. */
  onKept(event: NostrEvent): void;
};

/** Brings the rekeys of a room to this device. */
export type RekeyLine = {
  /** Resolves when the archive and the relays have returned their rekeys, or take too long. Listening continues. */
  listen(): Promise<void>;
  /** Requests rekeys that relays lost on their way here. Returns whether the relays have answered. */
  askAgain(): Promise<boolean>;
  close(): void;
};

/** Relays that have not answered by then are no longer waited for. */
const STORED_REKEYS_WAIT_MS = 1500;
/** A rekey can be as large as a relay accepts, and a device can neither follow nor hand on more than these. */
const MOST_STORED_REKEYS = 64;
/** Clocks differ, and relays may be slow. */
const ASK_BACK_SECONDS = 600;
/** No relay accepts an event that is dated further ahead. Without an end, the request would also cover new events. */
const ASK_AHEAD_SECONDS = 24 * 60 * 60;

export function createRekeyLine(
  { clock, roomId, signal }: Pick<SessionContext, 'clock' | 'roomId' | 'signal'>,
  { transport, archive, authority, dateOf, epoch, onRekey, onKept }: RekeyLineNeeds,
): RekeyLine {
  const filter = { kinds: [KINDS.ROOM_REKEY], '#d': [roomId], authors: [authority], limit: MOST_STORED_REKEYS };
  let answeredAt = 0;
  let question = new AbortController();
  let stopListening = () => {};

  const answered = () => {
    answeredAt = nowSeconds(clock);
  };

  /** This device misses no rekey from before this time, because each is dated at least a second after the one before it. */
  function nextDate(): Seconds {
    for (let known = epoch(); known > 0; known--) {
      const date = dateOf(known);
      if (date !== null) return date + 1;
    }
    return 0;
  }

  /** Relays may have lost rekeys that this device has seen. */
  async function recall(): Promise<void> {
    const wanted = { kind: KINDS.ROOM_REKEY, d: roomId, limit: MOST_STORED_REKEYS };
    for (const event of await archive.read(wanted)) onKept(event);
  }

  return {
    listen() {
      stopListening();
      const recalled = recall();
      return new Promise((resolve) => {
        const stopWaiting = clock.later(resolve, STORED_REKEYS_WAIT_MS);
        const unsubscribe = transport.subscribe([filter], onRekey, () => {
          answered();
          void recalled.then(resolve);
        });
        stopListening = () => {
          stopWaiting();
          unsubscribe();
        };
      });
    },
    async askAgain() {
      if (transport.connected === false) return false;
      question.abort(); // an earlier request without an answer
      question = new AbortController();
      const isOver = AbortSignal.any([signal, question.signal]);
      const since = Math.max(0, Math.min(answeredAt - ASK_BACK_SECONDS, nextDate()));
      const until = nowSeconds(clock) + ASK_AHEAD_SECONDS;
      const { events } = await newestStored(transport, { ...filter, since, until }, isOver, { urgency: 'keys' });
      if (isOver.aborted) return false;
      answered();
      for (const event of events) onRekey(event);
      return true;
    },
    close: () => stopListening(),
  };
}
