import type { Clock } from '../flow/clock.ts';
import type { RelayBackoff } from './relay-backoff.ts';
import type { OpenSocket } from './relay-client.ts';
import type { SharedSockets } from './relay-link.ts';
import { normalizeRelayUrlOrText } from './relay-url.ts';
import { RelayLane } from './sockets/relay-lane.ts';
import { SharedRelaySocket } from './sockets/shared-relay-socket.ts';

export type SharedSocketNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** Relays that have asked for a pause get it, and hear less of a page on which they hang up. */
  readonly backoff?: Pick<RelayBackoff, 'readHeldUntil' | 'lineLost'>;
};

/** Of the quiet connections to one relay, in one round. */
const MOST_PROBED = 10;

/**
 * Lets many pools use one connection to a relay. Each gets a lane, which looks like a socket of its own. There are more
 * connections to one relay only when its subscriptions don't fit on the first.
 */
export class SocketMultiplexer implements SharedSockets {
  readonly #needs: SharedSocketNeeds;
  /** By the relay's one spelling, oldest first. */
  readonly #sockets = new Map<string, readonly SharedRelaySocket[]>();

  constructor(needs: SharedSocketNeeds) {
    this.#needs = needs;
  }

  readonly openSocket: OpenSocket = (url) =>
    new RelayLane({ clock: this.#needs.clock, place: (preferred = []) => this.#place(url, preferred) });

  lastHeard(url: string): number {
    return Math.max(0, ...this.#socketsTo(url).map(({ heardAt }) => heardAt));
  }

  condemnQuiet(url: string, sinceMs: number): void {
    for (const socket of this.#socketsTo(url)) if (socket.heardAt < sinceMs) socket.close('relay stopped answering');
  }

  /** Ends the connections that are dead without knowing it: looks at some, and when one of them is, at all. */
  probe(): void {
    for (const [url, sockets] of this.#sockets) {
      if (this.#pausedUntil(url) > this.#needs.clock.steadyMs()) continue;
      const quiet = sockets.filter(({ isQuiet }) => isQuiet).sort((one, other) => one.heardAt - other.heardAt);
      const probeOthers = () => {
        for (const socket of this.#socketsTo(url)) if (socket.isQuiet) socket.probe();
      };
      for (const socket of quiet.slice(0, MOST_PROBED)) socket.probe(probeOthers);
    }
  }

  /** For a network that changed under the sockets: some of them are dead and don't know it. */
  closeAll(): void {
    for (const socket of this.#all()) socket.close('network changed');
  }

  #pausedUntil(key: string): number {
    return this.#needs.backoff?.readHeldUntil(key) ?? 0;
  }

  #all(): readonly SharedRelaySocket[] {
    return [...this.#sockets.values()].flat();
  }

  #socketsTo(url: string): readonly SharedRelaySocket[] {
    return this.#sockets.get(normalizeRelayUrlOrText(url)) ?? [];
  }

  #place(url: string, preferred: readonly SharedRelaySocket[]): SharedRelaySocket {
    return [...preferred, ...this.#socketsTo(url)].find((socket) => socket.hasRoom()) ?? this.#open(url);
  }

  #open(url: string): SharedRelaySocket {
    const key = normalizeRelayUrlOrText(url);
    const socket = new SharedRelaySocket({
      ...this.#needs,
      url,
      mostTaken: this.#mostTaken(url),
      pausedUntil: () => this.#pausedUntil(key),
      onLost: (dialledAt) => this.#needs.backoff?.lineLost(key, dialledAt),
      onClosed: () => {
        const others = this.#socketsTo(url).filter((each) => each !== socket);
        if (others.length > 0) this.#sockets.set(key, others);
        else this.#sockets.delete(key);
      },
    });
    this.#sockets.set(key, [...this.#socketsTo(url), socket]);
    return socket;
  }

  /**
   * Once a relay has said that it was too much, a new connection begins with the most that it has carried on one. What a
   * connection takes now says less: one on which the relay missed the end of a subscription takes fewer and fewer.
   */
  #mostTaken(url: string): number {
    const sockets = this.#socketsTo(url);
    const hasRefused = sockets.some(({ mostTaken }) => mostTaken < Number.POSITIVE_INFINITY);
    const carried = Math.max(0, ...sockets.map(({ mostCarried }) => mostCarried));
    return hasRefused && carried > 0 ? carried : Number.POSITIVE_INFINITY;
  }
}
