import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../../lib/nostr/event-verifier.ts';
import { PROFILE_KIND } from '../../../../lib/room/wire/roster-profile.ts';
import type { AddressCheck } from './nip05-check.ts';
import { type Profile, readProfile, type SaidProfile } from './profile.ts';
import { type ProfilePool, ProfileQueue } from './profile-queue.ts';

export type CachedProfile = {
  readonly event: NostrEvent;
  /** New enough to spare the relays. */
  readonly fresh: boolean;
};

export type ProfileLookupNeeds = {
  readonly clock: Clock;
  /** A way to the relays that know public profiles. */
  openPool(): ProfilePool;
  /** Profiles kept from earlier starts. */
  readonly cache?: {
    read(pubkeys: readonly string[]): readonly CachedProfile[];
    keep(event: NostrEvent): void;
  };
  readonly checkAddress: AddressCheck;
  /** A profile came, or says something else now. */
  onChange(): void;
};

type KnownProfile = SaidProfile & { readonly event: NostrEvent };

/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

/**
 * The public profiles of the people who are asked for. The relays learn whom this device wants to know about: ask for nobody
 * whom the person does not deal with in public anyway, and never for the people of a room.
 */
export class ProfileLookups {
  readonly #needs: ProfileLookupNeeds;
  readonly #queue: ProfileQueue;
  readonly #known = new Map<string, KnownProfile>();
  #state: 'on' | 'paused' | 'off' | 'closed' = 'on';
  #checksAddresses = false;
  /** Ends the address checks under way. */
  #checks = new AbortController();

  constructor(needs: ProfileLookupNeeds) {
    this.#needs = needs;
    this.#queue = new ProfileQueue({
      clock: needs.clock,
      openPool: needs.openPool,
      isKnown: (pubkey) => this.#known.has(pubkey),
      receive: (event) => this.#learn(event),
    });
  }

  /** Gives what is known at once, and nothing while lookups are off. */
  get(pubkey: string): Profile | null {
    return this.#state === 'on' ? (this.#known.get(pubkey)?.profile ?? null) : null;
  }

  /** Asks for people once each; what is known of them comes with `onChange`. */
  want(pubkeys: readonly string[]): void {
    if (this.#state !== 'on') return;
    const toAsk = new Set(this.#queue.claim(pubkeys));
    if (toAsk.size === 0) return;
    const kept = this.#needs.cache?.read([...toAsk]) ?? [];
    const found = kept.filter(({ event }) => verifyEventUncached(event) && this.#accept(event));
    for (const { event, fresh } of found) if (fresh) toAsk.delete(event.pubkey);
    this.#queue.add(toAsk);
    // later: who asks is often just drawing
    if (found.length > 0) queueMicrotask(() => this.#state === 'on' && this.#needs.onChange());
  }

  /** Takes a profile that was found elsewhere, as by a search. */
  remember(event: NostrEvent): void {
    if (verifyEventUncached(event)) this.#learn(event);
  }

  /** For a network that came back: asks again for those about whom no relay has answered. */
  askAgain(): void {
    if (this.#state === 'on') this.#queue.askAgain();
  }

  /** Off, everything that is known is forgotten. */
  setEnabled(on: boolean): void {
    if (this.#state === 'closed' || on === (this.#state !== 'off')) return;
    this.#stop(on ? 'on' : 'off');
    if (!on) this.#known.clear();
  }

  pause(): void {
    if (this.#state === 'on') this.#stop('paused');
  }

  /** Nothing is asked for until somebody is wanted again. */
  resume(): void {
    if (this.#state === 'paused') this.#state = 'on';
  }

  /** Whether the domains that people name are asked about them. */
  setNip05Automatic(on: boolean): void {
    if (on === this.#checksAddresses) return;
    this.#checksAddresses = on;
    this.#endChecks();
    if (this.#state !== 'on') return;
    for (const [pubkey, known] of this.#known) if (!known.profile.nip05) void this.#checkAddress(pubkey, known);
  }

  close(): void {
    this.#stop('closed');
  }

  #stop(state: 'on' | 'paused' | 'off' | 'closed'): void {
    this.#state = state;
    this.#queue.stop();
    this.#endChecks();
  }

  #learn(event: NostrEvent): void {
    const before = this.#known.get(event.pubkey);
    if (!this.#accept(event)) return;
    this.#needs.cache?.keep(event);
    if (this.#known.get(event.pubkey) !== before) this.#needs.onChange();
  }

  /** Takes a verified event. True also for the very one that is known. */
  #accept(event: NostrEvent): boolean {
    if (this.#state !== 'on' || event.kind !== PROFILE_KIND) return false;
    if (event.created_at > nowSeconds(this.#needs.clock) + AHEAD_SECONDS) return false;
    const before = this.#known.get(event.pubkey);
    if (before && !isNewer(event, before.event)) return event.id === before.event.id;
    const said = readProfile(event);
    if (!said) return false;
    const known = { ...said, event };
    this.#known.set(event.pubkey, known);
    void this.#checkAddress(event.pubkey, known);
    return true;
  }

  async #checkAddress(pubkey: string, known: KnownProfile): Promise<void> {
    const { signal } = this.#checks;
    const { claim } = known;
    if (!this.#checksAddresses || claim === null) return;
    const isTheirs = await this.#needs.checkAddress(claim, pubkey, signal);
    if (!isTheirs || signal.aborted || this.#known.get(pubkey) !== known) return;
    this.#known.set(pubkey, { ...known, profile: { ...known.profile, nip05: claim } });
    this.#needs.onChange();
  }

  #endChecks(): void {
    this.#checks.abort();
    this.#checks = new AbortController();
  }
}
