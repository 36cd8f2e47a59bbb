import { isRecord } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import { readFrame } from './frame.ts';
import { CLOSED, CONNECTING, LOST, OPEN, OwnSocket } from './own-socket.ts';
import { type Carried, LOOKUPS_PER_SOCKET, type Opening, type SharedRelaySocket } from './shared-relay-socket.ts';

export type RelayLaneNeeds = {
  readonly clock: Clock;
  /** A connection to the relay that has room for one more subscription. The preferred ones are tried first. */
  place(preferred?: readonly SharedRelaySocket[]): SharedRelaySocket;
};

type Route = {
  readonly socket: SharedRelaySocket;
  readonly wireId: string;
  readonly opening: Opening;
  /** The rest of the frame that opens the subscription, after its id. */
  readonly rest: readonly unknown[];
};

const isOpening = (type: unknown): type is Opening => type === 'REQ' || type === 'COUNT' || type === 'NEG-OPEN';

/** Looks like a pool's own connection to the relay. When one of the connections that carry it is lost, the whole lane is lost. */
export class RelayLane extends OwnSocket implements Carried {
  readonly #needs: RelayLaneNeeds;
  /** Carries everything except the subscriptions that do not fit on it. */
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
    const [type, about, ...rest] = readFrame(frame) ?? [];
    if (isOpening(type)) {
      if (typeof about === 'string') this.#request(about, type, rest);
    } else if (type === 'CLOSE' || type === 'NEG-CLOSE') {
      if (typeof about === 'string') this.#end(about);
    } else if (type === 'NEG-MSG') {
      const route = this.#routes.get(`${about}`);
      route?.socket.write(JSON.stringify([type, route.wireId, ...rest]));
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
    const route = this.#routes.get(id);
    this.forget(id);
    if (route) this.#request(id, route.opening, route.rest);
  }

  /** The connections report their loss to one lane after the other, so this checks them itself. */
  get #isLost(): boolean {
    return [...this.#carriers].some(({ state }) => state === 'closed');
  }

  #request(id: string, opening: Opening, rest: readonly unknown[]): void {
    const known = this.#routes.get(id);
    // a request of another type ends with another frame
    if (known && known.opening !== opening) this.#end(id);
    const route = this.#routes.get(id) ?? this.#routeFor(id, opening, rest);
    route.socket.write(JSON.stringify([opening, route.wireId, ...rest]));
  }

  #routeFor(id: string, opening: Opening, rest: readonly unknown[]): Route {
    const asksForEvents = (filter: unknown) => isRecord(filter) && Array.isArray(filter.ids);
    const lookup = opening === 'REQ' && rest.length > 0 && rest.every(asksForEvents);
    const atHome = lookup && this.#home.hasRoom(LOOKUPS_PER_SOCKET);
    const socket = atHome ? this.#home : this.#needs.place([...this.#carriers]);
    const route = { socket, wireId: socket.carry(this, id, opening), opening, rest };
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
