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
  /** Keeps the pauses that relays asked for, and is told when a relay hangs up. */
  readonly backoff?: Pick<RelayBackoff, 'readHeldUntil' | 'lineLost'>;
};

/** The number of quiet connections to one relay that are probed in one round. */
const MOST_PROBED = 10;

/**
 * Lets many pools share one connection to a relay. Each pool gets a lane, which looks like a socket of its own. A relay gets
 * more connections only when the subscriptions do not fit on the first one.
 */
export class SocketMultiplexer implements SharedSockets {
  readonly #needs: SharedSocketNeeds;
  /** By the relay's normalised address, oldest first. */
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

  /** Ends dead connections. It probes some, and all of them once one is dead. */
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

  /** Closes every connection after the network has changed, because dead ones do not notice it. */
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
   * Once a relay has refused a subscription as one too many, a new connection starts with the most that the relay has carried
   * on one. The present limit of a connection says less: it falls further each time the relay misses the end of a subscription.
   */
  #mostTaken(url: string): number {
    const sockets = this.#socketsTo(url);
    const hasRefused = sockets.some(({ mostTaken }) => mostTaken < Number.POSITIVE_INFINITY);
    const carried = Math.max(0, ...sockets.map(({ mostCarried }) => mostCarried));
    return hasRefused && carried > 0 ? carried : Number.POSITIVE_INFINITY;
  }
}
