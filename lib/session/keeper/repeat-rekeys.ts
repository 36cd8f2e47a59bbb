import { every, nowSeconds, type Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { repeatRekey } from '../../room/epochs/repeated-rekey.ts';
import { LONGEST_ROOM_SECONDS } from '../../room/events/expiration.ts';
import type { RekeyLedger } from '../rekey-ledger.ts';
import type { SessionContext } from '../session-context.ts';

type RekeyRepeatsNeeds = {
  readonly ledger: Pick<RekeyLedger, 'lasting' | 'newest'>;
  readonly authoritySk: Uint8Array;
  readonly endsAt: Seconds | undefined;
  publish(event: NostrEvent): Promise<void>;
};

/** The keeper's computers may all be off for this long. A node then holds two of each rekey at most. */
const REPEATED_BEFORE_SECONDS = 15 * 24 * 60 * 60;
/** A device gets as many of them from a node at once, with their repetitions. */
const MOST_REPEATED = 32;
const FIRST_LOOK_MS = 60_000;
const LOOK_EVERY_MS = 60 * 60 * 1000;

/**
 * A home node forgets each change of the room's key after 30 days. A computer of the keeper's that was off for longer, or is new, would
 * find none, and go on alone under an old key. So the keeper's computers repeat all changes in time, and one after the other: what one
 * of them has repeated, the others have heard.
 */
export function createRekeyRepeats(
  { clock, random, signal }: Pick<SessionContext, 'clock' | 'random' | 'signal'>,
  { ledger, authoritySk, endsAt = Number.POSITIVE_INFINITY, publish }: RekeyRepeatsNeeds,
) {
  let isBusy = false;

  async function repeat(isOver: () => boolean): Promise<void> {
    const now = nowSeconds(clock);
    const due = Math.min(now + REPEATED_BEFORE_SECONDS, endsAt);
    const problems: unknown[] = [];
    for (const { epoch, event, until } of ledger.lasting()) {
      if (isOver()) return;
      if (until >= due || epoch <= ledger.newest - MOST_REPEATED) continue;
      const repetition = repeatRekey(event, authoritySk, Math.min(now + LONGEST_ROOM_SECONDS, endsAt));
      // one that the node refuses holds up no other
      await publish(repetition).catch((error) => problems.push(error));
    }
    if (problems.length > 0) throw problems[0];
  }

  return {
    /** Returns a function that ends it. */
    begin(): () => void {
      const ended = new AbortController();
      const isOver = () => ended.signal.aborted || signal.aborted;

      function look(): void {
        if (isBusy) return;
        isBusy = true;
        repeat(isOver)
          .catch((error) => console.warn('A home node may forget how the room’s key has changed:', error))
          .finally(() => {
            isBusy = false;
          });
      }

      const stops = [clock.later(look, FIRST_LOOK_MS * (1 + random())), every(clock, LOOK_EVERY_MS, look)];
      return () => {
        ended.abort();
        for (const stop of stops) stop();
      };
    },
  };
}
