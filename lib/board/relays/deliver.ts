import { type Clock, pause } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardRelays, Publication } from '../ports.ts';
import type { RelayPace } from './budget.ts';

/** An event that has to reach some relays. */
export type Parcel = {
  /** The name by which the owner knows the event: "record", "bridge/0", "rekey", "welcome", "retirement", "snapshot/3" … */
  readonly key: string;
  /** The relays that have the event. */
  readonly returnedBy: readonly string[];
  /** Another parcel that has to come back first: from the same relay, or from any. */
  readonly after?: { readonly key: string; readonly from: 'same' | 'any' } | undefined;
  /** Whether the parcel leaves edits their share of what the relay takes, as it is long or not urgent. */
  readonly canWait?: boolean;
};

/** The part that keeps the events until they have arrived. Each of its calls is one turn. */
export type ParcelOwner = {
  /**
   * Notes on the disk that the relay may have the event from now on. Gives the wait in milliseconds when it is not to be sent now, or null
   * when it is not to be sent at all.
   */
  authorise(key: string, relay: string): Promise<{ readonly event: NostrEvent } | { readonly wait: number | null }>;
  record(key: string, relay: string, answer: Publication): Promise<void>;
};

export type DeliverNeeds = {
  readonly relays: Pick<BoardRelays, 'publish'>;
  readonly clock: Clock;
  readonly pace: RelayPace;
  readonly signal: AbortSignal;
};

/**
 * Brings parcels to relays, in the order of the list. Those that need no answer to another one go out together. Relays are served side by
 * side, so that a slow one does not hold up the others. Gives the shortest wait that the owner asked for, or null.
 */
export async function deliver(
  parcels: readonly Parcel[],
  to: readonly string[],
  owner: ParcelOwner,
  { relays, clock, pace, signal }: DeliverNeeds,
): Promise<number | null> {
  const returned = new Map(parcels.map(({ key, returnedBy }) => [key, new Set(returnedBy)]));
  const tried = new Set<string>();
  const waits: number[] = [];

  function isNext({ key, after }: Parcel, relay: string): boolean {
    if (returned.get(key)?.has(relay) || tried.has(`${key} ${relay}`)) return false;
    const before = after && returned.get(after.key);
    return !after || (after.from === 'same' ? before?.has(relay) : before && before.size > 0) === true;
  }

  /** Asks the owner for the event. Null when it may not go out now. */
  async function begin({ key, canWait }: Parcel, relay: string): Promise<NostrEvent | null> {
    const what = canWait ? 'other' : 'edit';
    for (let waitMs = pace.peek(relay, what); waitMs > 0; waitMs = pace.peek(relay, what)) {
      await pause(clock, waitMs);
      signal.throwIfAborted();
    }
    const granted = await owner.authorise(key, relay);
    signal.throwIfAborted();
    if ('wait' in granted) {
      if (granted.wait !== null) waits.push(granted.wait);
      return null;
    }
    pace.take(relay, what);
    return granted.event;
  }

  async function send({ key }: Parcel, relay: string, event: NostrEvent): Promise<void> {
    const answer = await relays.publish(relay, event, signal);
    await owner.record(key, relay, answer);
    if (answer.status === 'returned') returned.get(key)?.add(relay);
  }

  async function serve(relay: string): Promise<void> {
    const sending: Promise<void>[] = [];
    for (const parcel of parcels) {
      if (parcel.after || parcel.canWait) await Promise.all(sending);
      if (!isNext(parcel, relay)) continue;
      tried.add(`${parcel.key} ${relay}`);
      const event = await begin(parcel, relay);
      if (!event) continue;
      const sent = send(parcel, relay, event);
      // the failure is reported at the next wait for all parcels
      sent.catch(() => {});
      sending.push(sent);
    }
    await Promise.all(sending);
  }

  // a parcel that had to come back from any relay first may have done so meanwhile
  for (let before = -1; tried.size > before; ) {
    before = tried.size;
    signal.throwIfAborted();
    const served = await Promise.allSettled(to.map(serve));
    for (const each of served) if (each.status === 'rejected') throw each.reason;
  }
  return waits.length > 0 ? Math.min(...waits) : null;
}
