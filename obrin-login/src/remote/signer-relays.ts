import type { Filter, NostrEvent } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import { RelayFailure } from '../../../lib/nostr/relay-client.ts';
import { RelayLink, type RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { normalizeRelayUrlOrText } from '../../../lib/nostr/relay-url.ts';
import type { NostrConnectStatus } from './remote-types.ts';

export type SignerRelaysNeeds = RelayNeeds & {
  readonly urls: readonly string[];
  readonly filter: Filter;
  /**
   * Its signature is right: a relay that sent a request of ours back in the signer's name would pass for the answer. The same
   * event may come from several relays.
   */
  onEvent(event: NostrEvent): void;
  onStatus(status: NostrConnectStatus): void;
};

/** So long a relay out of reach is tried. */
const REACH_MS = 20_000;
/** In which a living relay answers a question. */
const PROBE_MS = 2_000;

/**
 * The relays on which one remote signer is spoken to. Unlike a pool they send nothing again only because a relay is silent
 * about it: the signer might ask the person twice.
 */
export class SignerRelays {
  readonly #needs: SignerRelaysNeeds;
  readonly #links: readonly RelayLink[];
  /** How the question to each relay ends. */
  readonly #listening = new Map<RelayLink, () => void>();
  #closed = false;

  constructor(needs: SignerRelaysNeeds) {
    this.#needs = needs;
    const urls = new Set(needs.urls.map(normalizeRelayUrlOrText));
    this.#links = [...urls].map(
      (url) => new RelayLink({ ...needs, url, wanted: () => true, onChange: (link) => this.#changed(link) }),
    );
    needs.onStatus({ type: 'relay-connecting', phase: 'request' });
    for (const link of this.#links) link.connect();
  }

  /**
   * Resolves when a relay took the event, and also when one may have it without saying so. Rejects when all refused it or
   * are out of reach.
   */
  async publish(event: NostrEvent): Promise<void> {
    const until = this.#needs.clock.nowMs() + REACH_MS;
    await Promise.any(this.#links.map((link) => this.#publishTo(link, event, until)));
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const link of this.#links) link.close();
  }

  async #publishTo(link: RelayLink, event: NostrEvent, until: number): Promise<void> {
    const { clock } = this.#needs;
    for (;;) {
      const client = await link.reach(until);
      if (!this.#listening.has(link)) this.#listen(link);
      const startedAt = clock.nowMs();
      try {
        return await client.publish(event);
      } catch (failure) {
        const kind = failure instanceof RelayFailure ? failure.kind : null;
        if (kind === 'publish-timeout' && (await this.#isAlive(link, startedAt))) return;
        const mayPass = kind === 'publish-timeout' || kind === 'closed';
        if (!mayPass || this.#closed || clock.nowMs() >= until) throw failure;
      }
    }
  }

  /** Some relays hand such events on without a word. A connection that outlived its network is silent, too. */
  async #isAlive(link: RelayLink, since: number): Promise<boolean> {
    if (!link.silentSince(since)) return link.client !== null;
    this.#listen(link);
    await link.rest(PROBE_MS);
    link.endSilent(since);
    return link.client !== null;
  }

  #changed(link: RelayLink): void {
    const { onStatus } = this.#needs;
    if (link.client) {
      // Before anything that waits for the connection is sent.
      this.#listen(link);
      onStatus({ type: 'relay-connected', relay: link.url });
    } else if (link.state === 'disconnected' && !this.#links.some(({ client }) => client)) {
      onStatus({ type: 'error', phase: 'relay', relay: link.url, message: 'relay-connection-failed' });
    }
  }

  #listen(link: RelayLink): void {
    const { filter, onEvent } = this.#needs;
    const endFormer = this.#listening.get(link);
    const end = link.client?.request([filter], {
      onEvent: (event) => {
        if (!this.#closed && verifyEventUncached(event)) onEvent(event);
      },
      onStoredEnd() {},
      // The next request to the signer asks again.
      onClosed: () => this.#listening.get(link) === end && this.#listening.delete(link),
    });
    if (end) this.#listening.set(link, end);
    endFormer?.(); // only now, so that no answer falls between the two
  }
}
