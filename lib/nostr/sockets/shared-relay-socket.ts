import { randomBytes, toHex } from '../../crypto/bytes.ts';
import type { Clock } from '../../flow/clock.ts';
import type { OpenSocket, RelaySocket } from '../relay-client.ts';
import { tooManySubscriptions } from '../relay-texts.ts';

/** What a shared connection reports to the lanes that use it. */
export type Carried = {
  carrierOpened(): void;
  carrierLost(reason: string): void;
  deliver(frame: string): void;
  /** The relay has ended this subscription. */
  forget(subscriptionId: string): void;
  /** The relay accepts this subscription, but not on the same connection as so many others. */
  moveOut(subscriptionId: string): void;
};

export type SharedRelaySocketNeeds = {
  readonly url: string;
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** The number of subscriptions that other connections to the relay have shown to be possible. */
  readonly mostTaken: number;
  /** The relay ignores requests before this time. */
  pausedUntil(): number;
  /** Called before `onClosed` when the relay or the network ended an open connection. */
  onLost(dialledAt: number): void;
  onClosed(): void;
};

/** The command that opens a subscription: for events, for their number, or to compare the events of both sides. */
export type Opening = 'REQ' | 'COUNT' | 'NEG-OPEN';

type Subscription = {
  readonly lane: Carried;
  readonly id: string;
  readonly opening: Opening;
  isAnswered: boolean;
};
type Acknowledgement = { readonly lanes: Set<Carried>; at: number };

/** Widespread relays accept ten on one connection. This leaves room for a short lookup and for the probe. */
const SUBSCRIPTIONS_PER_SOCKET = 8;
export const LOOKUPS_PER_SOCKET = 1;
const LINGER_MS = 3_000;
/**
 * Ends of subscriptions are sent this long after a pause. Requests for which a person waits go first, and show whether the
 * relay listens.
 */
const AFTER_PAUSE_MS = 1_000;
/** The platform may dial for minutes. A pool that gave up and dials again would only join the old attempt. */
const LONGEST_DIAL_MS = 7_000;
const MOST_PENDING = 256;
const LONGEST_PENDING_MS = 60_000;
const PROBE_QUIET_MS = 30_000;
const PROBE_MS = 3_000;

/** The beginning of a frame says which subscription it is for, so a large event need not be parsed for that. */
const ABOUT_SUBSCRIPTION = /^\s*\[\s*"(EVENT|EOSE|CLOSED|COUNT|NEG-MSG|NEG-ERR)"\s*,\s*"([^"\\]*)"/;
const ABOUT_PUBLICATION = /^\s*\[\s*"OK"\s*,\s*"([0-9a-f]{64})"/;
const NOTICE = /^\s*\[\s*"NOTICE"/;

/** One real connection. It carries the subscriptions of many lanes under ids of its own. */
export class SharedRelaySocket {
  state: 'connecting' | 'open' | 'closed' = 'connecting';
  /** 0 before the first frame. */
  heardAt = 0;
  /** The number of subscriptions that the relay accepts on this connection, as far as it has said. */
  mostTaken: number;
  /** The highest number of subscriptions that it has answered at the same time. */
  mostCarried = 0;

  readonly #needs: SharedRelaySocketNeeds;
  readonly #members = new Set<Carried>();
  readonly #subscriptions = new Map<string, Subscription>();
  /** By event id: the lanes that wait for the relay's answer. */
  readonly #pending = new Map<string, Acknowledgement>();
  #queue: string[] = [];
  #socket: RelaySocket | null = null;
  #lastId = 0;
  readonly #dialledAt: number;
  #stopLinger = () => {};
  readonly #stopDialling: () => void;

  constructor(needs: SharedRelaySocketNeeds) {
    this.#needs = needs;
    this.#dialledAt = needs.clock.steadyMs();
    this.mostTaken = needs.mostTaken;
    if (Number.isFinite(needs.mostTaken)) this.mostCarried = needs.mostTaken; // remembered for the connections that come after this one
    this.#stopDialling = needs.clock.later(() => this.close('connection failed'), LONGEST_DIAL_MS);
    try {
      this.#socket = needs.openSocket(needs.url);
    } catch {
      needs.clock.later(() => this.close('connection failed'), 0); // later, when the lane has its listeners
      return;
    }
    this.#listen(this.#socket);
  }

  hasRoom(allowance = 0): boolean {
    const most = Math.min(SUBSCRIPTIONS_PER_SOCKET + allowance, this.mostTaken);
    return this.state !== 'closed' && this.#subscriptions.size < most;
  }

  join(lane: Carried): void {
    this.#stopLinger();
    this.#members.add(lane);
  }

  leave(lane: Carried): void {
    if (this.#members.delete(lane)) this.#lingerWhenUnused();
  }

  /** Returns the id under which the relay will know the lane's subscription. */
  carry(lane: Carried, id: string, opening: Opening): string {
    const wireId = `k${(++this.#lastId).toString(36)}`;
    this.#subscriptions.set(wireId, { lane, id, opening, isAnswered: false });
    return wireId;
  }

  /**
   * The relay would miss the end of a subscription during a pause, and would still count it. So the end is sent after the
   * pause.
   */
  drop(wireId: string): void {
    const { clock, pausedUntil } = this.#needs;
    const subscription = this.#subscriptions.get(wireId);
    if (!subscription) return;
    const pause = pausedUntil() - clock.steadyMs();
    if (pause > 0) {
      clock.later(() => this.drop(wireId), pause + AFTER_PAUSE_MS);
      return;
    }
    this.#subscriptions.delete(wireId);
    this.write(JSON.stringify([subscription.opening === 'NEG-OPEN' ? 'NEG-CLOSE' : 'CLOSE', wireId]));
  }

  /** Passes the relay's answer for this event to the lane. */
  awaitOk(eventId: string, lane: Carried): void {
    const now = this.#needs.clock.steadyMs();
    if (this.#pending.size > MOST_PENDING) {
      for (const [id, { at }] of this.#pending) if (now - at > LONGEST_PENDING_MS) this.#pending.delete(id);
    }
    const known = this.#pending.get(eventId);
    this.#pending.set(eventId, { lanes: (known?.lanes ?? new Set()).add(lane), at: now });
  }

  /** Whether the relay has been silent for a while although it could answer at once. */
  get isQuiet(): boolean {
    const now = this.#needs.clock.steadyMs();
    // an answer would have to wait until a large event has been sent
    const isPublishing = [...this.#pending.values()].some(({ at }) => now - at < LONGEST_PENDING_MS);
    const quietFor = now - Math.max(this.heardAt, this.#dialledAt);
    return this.state === 'open' && !isPublishing && quietFor >= PROBE_QUIET_MS;
  }

  /** A dead connection does not notice that it is dead. The relay must answer this request within a short time. */
  probe(onDead = () => {}): void {
    const { clock } = this.#needs;
    const askedAt = clock.steadyMs();
    this.write(JSON.stringify(['REQ', 'probe', { ids: [toHex(randomBytes(32))], limit: 1 }]));
    clock.later(() => {
      if (this.heardAt >= askedAt) {
        this.write(JSON.stringify(['CLOSE', 'probe']));
      } else if (this.state === 'open') {
        this.close('relay stopped answering');
        onDead();
      }
    }, PROBE_MS);
  }

  write(frame: string): void {
    if (this.state === 'connecting') this.#queue.push(frame);
    else if (this.state === 'open') this.#socket?.send(frame);
  }

  close(reason: string): void {
    if (this.state === 'closed') return;
    this.state = 'closed';
    this.#stopDialling();
    this.#stopLinger();
    this.#needs.onClosed();
    if (this.#socket) {
      this.#socket.onopen = this.#socket.onmessage = this.#socket.onclose = null;
      this.#socket.onerror = () => {}; // some sockets throw an error that has no listener
      this.#socket.close();
    }
    const members = [...this.#members];
    this.#members.clear();
    this.#subscriptions.clear();
    this.#pending.clear();
    this.#queue = [];
    for (const lane of members) lane.carrierLost(reason);
  }

  #listen(socket: RelaySocket): void {
    socket.onopen = () => {
      this.state = 'open';
      this.#stopDialling();
      for (const frame of this.#queue) socket.send(frame);
      this.#queue = [];
      for (const lane of [...this.#members]) lane.carrierOpened();
    };
    socket.onmessage = ({ data }) => {
      this.heardAt = this.#needs.clock.steadyMs();
      if (typeof data === 'string') this.#receive(data);
    };
    socket.onerror = () => this.#lost('connection failed');
    socket.onclose = () => this.#lost('relay connection closed');
  }

  #lost(reason: string): void {
    if (this.state === 'open') this.#needs.onLost(this.#dialledAt);
    this.close(reason);
  }

  #receive(frame: string): void {
    const [start, type, wireId] = ABOUT_SUBSCRIPTION.exec(frame) ?? [];
    if (start !== undefined && wireId !== undefined) {
      const subscription = this.#subscriptions.get(wireId);
      if (!subscription) return;
      const { lane, id, opening } = subscription;
      if (type === 'EOSE') this.#answered(subscription);
      if (type === 'CLOSED') {
        this.#subscriptions.delete(wireId);
        if (tooManySubscriptions(frame) && this.#subscriptions.size > 0) {
          this.mostTaken = this.#subscriptions.size;
          this.mostCarried = Math.max(this.mostCarried, this.mostTaken);
          lane.moveOut(id);
          return;
        }
        lane.forget(id);
      }
      if (type === 'NEG-ERR' || (type === 'COUNT' && opening === 'COUNT')) {
        this.#subscriptions.delete(wireId);
        lane.forget(id);
      }
      const beforeId = start.slice(0, -wireId.length - 2);
      lane.deliver(beforeId + JSON.stringify(id) + frame.slice(start.length));
      return;
    }
    const eventId = ABOUT_PUBLICATION.exec(frame)?.[1];
    if (eventId !== undefined) {
      const waiting = this.#pending.get(eventId)?.lanes ?? [];
      this.#pending.delete(eventId);
      for (const lane of waiting) lane.deliver(frame);
      return;
    }
    if (NOTICE.test(frame) && tooManySubscriptions(frame)) this.mostTaken = Math.max(1, this.#subscriptions.size - 1);
    for (const lane of [...this.#members]) lane.deliver(frame);
  }

  #answered(subscription: Subscription): void {
    subscription.isAnswered = true;
    const carried = [...this.#subscriptions.values()].filter(({ isAnswered }) => isAnswered).length;
    this.mostCarried = Math.max(this.mostCarried, carried);
  }

  #lingerWhenUnused(): void {
    if (this.#members.size > 0 || this.state === 'closed') return;
    this.#stopLinger();
    this.#stopLinger = this.#needs.clock.later(() => this.close('idle'), LINGER_MS);
  }
}
