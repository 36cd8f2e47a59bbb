import { isRecord } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import { readFrame } from './frame.ts';
import { CLOSED, CONNECTING, LOST, OPEN, OwnSocket } from './own-socket.ts';
import { type Carried, LOOKUPS_PER_SOCKET, type SharedRelaySocket } from './shared-relay-socket.ts';

export type RelayLaneNeeds = {
  readonly clock: Clock;
  /** A connection to the relay that has room for one more subscription, if possible one of these. */
  place(preferred?: readonly SharedRelaySocket[]): SharedRelaySocket;
};

type Route = {
  readonly socket: SharedRelaySocket;
  readonly wireId: string;
  readonly filters: readonly unknown[];
};

/** Looks to a pool like its own connection to the relay. When any connection that carries it is lost, it is lost whole. */
export class RelayLane extends OwnSocket implements Carried {
  readonly #needs: RelayLaneNeeds;
  /** Carries everything but the subscriptions that don't fit on it. */
  readonly #home: SharedRelaySocket;
  readonly #carriers = new Set<SharedRelaySocket>();
  /** By the subscription's id on this lane. */
  readonly #routes = new Map<string, Route>();

  constructor(needs: RelayLaneNeeds) {
    super();
    this.#needs = needs;
    this.#home = needs.place();
    this.#join(this.#home);
    if (this.#home.state === 'open') queueMicrotask(() => this.carrierOpened());
  }

  send(frame: string): void {
    if (this.readyState === CONNECTING) throw new Error('Shared relay socket is still connecting');
    if (this.readyState === CLOSED || this.#isLost) return;
    const [type, about, ...filters] = readFrame(frame) ?? [];
    if (type === 'REQ') {
      if (typeof about === 'string') this.#request(about, filters);
    } else if (type === 'CLOSE') {
      if (typeof about === 'string') this.#end(about);
    } else {
      if (isRecord(about) && typeof about.id === 'string') this.#home.awaitOk(about.id, this);
      this.#home.write(frame);
    }
  }

  close(): void {
    if (this.readyState === CLOSED) return;
    const wasOpen = this.readyState === OPEN;
    this.#leave();
    this.#needs.clock.later(() => {
      if (wasOpen) this.tellClose(1000, '');
      else this.tellClose(LOST, 'closed before open');
    }, 0);
  }

  carrierOpened(): void {
    if (this.readyState !== CONNECTING) return;
    this.readyState = OPEN;
    this.tell('open');
  }

  carrierLost(reason: string): void {
    if (this.readyState === CLOSED) return;
    const wasOpen = this.readyState === OPEN;
    this.#leave();
    if (!wasOpen) this.tell('error');
    this.tellClose(LOST, reason);
  }

  deliver(frame: string): void {
    if (this.readyState === OPEN) this.tell('message', { data: frame });
  }

  forget(id: string): void {
    const socket = this.#routes.get(id)?.socket;
    this.#routes.delete(id);
    if (!socket || socket === this.#home || [...this.#routes.values()].some((route) => route.socket === socket)) return;
    this.#carriers.delete(socket);
    socket.leave(this);
  }

  moveOut(id: string): void {
    const filters = this.#routes.get(id)?.filters;
    this.forget(id);
    if (filters) this.#request(id, filters);
  }

  /** Its connections tell one lane after the other that they are lost. */
  get #isLost(): boolean {
    return [...this.#carriers].some(({ state }) => state === 'closed');
  }

  #request(id: string, filters: readonly unknown[]): void {
    const route = this.#routes.get(id) ?? this.#routeFor(id, filters);
    route.socket.write(JSON.stringify(['REQ', route.wireId, ...filters]));
  }

  #routeFor(id: string, filters: readonly unknown[]): Route {
    const lookup = filters.length > 0 && filters.every((filter) => isRecord(filter) && Array.isArray(filter.ids));
    const atHome = lookup && this.#home.hasRoom(LOOKUPS_PER_SOCKET);
    const socket = atHome ? this.#home : this.#needs.place([...this.#carriers]);
    const route = { socket, wireId: socket.carry(this, id), filters };
    this.#routes.set(id, route);
    this.#join(socket);
    return route;
  }

  #end(id: string): void {
    const route = this.#routes.get(id);
    route?.socket.drop(route.wireId);
    this.forget(id);
  }

  #join(socket: SharedRelaySocket): void {
    this.#carriers.add(socket);
    socket.join(this);
  }

  #leave(): void {
    this.readyState = CLOSED;
    for (const { socket, wireId } of this.#routes.values()) socket.drop(wireId);
    this.#routes.clear();
    for (const socket of this.#carriers) socket.leave(this);
    this.#carriers.clear();
  }
}
