import type { ArchivePort } from '../chat/archive-port.ts';
import { newestStored } from '../chat/stored-page.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { KINDS } from '../room/kinds.ts';
import type { SessionContext } from './session-context.ts';

export type RekeyLineNeeds = {
  readonly transport: Pick<Transport, 'subscribe' | 'connected'>;
  readonly archive: Pick<ArchivePort, 'read'>;
  readonly authority: string;
  /** When the rekey was made that opens an epoch, as far as this device knows. Whole seconds. */
  readonly dateOf: (epoch: number) => number | null;
  /** Where this device is. */
  readonly epoch: () => number;
  /** What relays gave. */
  onRekey(event: NostrEvent): void;
  /** What this device had kept. */
  onKept(event: NostrEvent): void;
};

/** How the rekeys of a room come to this device. */
export type RekeyLine = {
  /** Resolves when this device and the relays have shown what they keep, or take too long. Goes on listening. */
  listen(): Promise<void>;
  /** For what relays lost on its way here. Gives whether they have answered. */
  askAgain(): Promise<boolean>;
  close(): void;
};

/** Relays that have not answered by then hold nobody up any longer. */
const STORED_REKEYS_WAIT_MS = 1500;
/** A rekey can be as large as a relay takes, and more than these no device can follow or hand on. */
const MOST_STORED_REKEYS = 64;
/** Clocks differ, and relays take their time. */
const ASK_BACK_SECONDS = 600;
/** No relay takes what is dated further ahead. Without an end, it would be a question about what comes as well. */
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

  /** Before then this device misses no rekey: each is dated at least a second after the one before it. */
  function nextDate(): number {
    for (let known = epoch(); known > 0; known--) {
      const date = dateOf(known);
      if (date !== null) return date + 1;
    }
    return 0;
  }

  /** Relays may have lost what this device has seen. */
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
      question.abort(); // one that nobody has answered yet
      question = new AbortController();
      const isOver = AbortSignal.any([signal, question.signal]);
      const since = Math.max(0, Math.min(answeredAt - ASK_BACK_SECONDS, nextDate()));
      const until = nowSeconds(clock) + ASK_AHEAD_SECONDS;
      const { events } = await newestStored(transport, { ...filter, since, until }, isOver, 'keys');
      if (isOver.aborted) return false;
      answered();
      for (const event of events) onRekey(event);
      return true;
    },
    close: () => stopListening(),
  };
}
