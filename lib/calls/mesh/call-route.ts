import type { Clock } from '../../flow/clock.ts';
import { growingWait } from '../../flow/growing-wait.ts';

/**
 * Without a direct connection, a forwarder is tried, and then relays. A forwarder does not say whether the device is still
 * there.
 */
export type RouteState = 'connecting' | 'forwarding' | 'forwarded' | 'relaying' | 'connected' | 'resting';

export type CallRouteNeeds = {
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** Begins a new connection in place of the last one, and finally reports the result. */
  connect(): void;
  disconnect(): void;
  onChange(): void;
};

/** Tries to connect with one device, again and again, as long as it is on the call. */
export type CallRoute = {
  readonly state: RouteState;
  /** There was a connection a moment ago, and the device may only be asleep or between two networks. */
  readonly isLost: boolean;
  begin(state?: RouteState): void;
  /** The other device has just entered the call, and begins. This one begins when nothing arrives from it. */
  expect(): void;
  /** The other device has begun. A route that pauses would miss it. */
  wake(): void;
  connected(): void;
  relaying(): void;
  forwarded(): void;
  failed(): void;
  /** No kind of connection works for now. */
  rest(): void;
  close(): void;
};

const EXPECTED_MS = 1000;
/** A device that sleeps has left the call by then. One that is still there needs another way. */
const LOST_MS = 120_000;
const REST = { firstMs: 5000, longestMs: 60_000, spread: 0.25 };

export function createCallRoute({ clock, random, connect, disconnect, onChange }: CallRouteNeeds): CallRoute {
  let state: RouteState = 'resting';
  let lostAt = Number.NEGATIVE_INFINITY;
  let isTrying = false;
  let rests = 0;
  let stopResting = () => {};

  function change(next: RouteState): void {
    if (state === next) return;
    if (state === 'connected') lostAt = clock.steadyMs();
    state = next;
    onChange();
  }

  function begin(next: RouteState = 'connecting'): void {
    stopResting();
    isTrying = true;
    change(next);
    connect();
  }

  function rest(): void {
    stopResting();
    isTrying = false;
    change('resting');
    disconnect();
    stopResting = clock.later(begin, growingWait(REST, rests, random));
    rests += 1;
  }

  return {
    get state() {
      return state;
    },
    get isLost() {
      return state !== 'connected' && clock.steadyMs() - lostAt < LOST_MS;
    },
    begin,
    expect() {
      change('connecting');
      stopResting = clock.later(begin, EXPECTED_MS);
    },
    wake() {
      if (!isTrying) begin();
    },
    connected() {
      rests = 0;
      change('connected');
    },
    relaying: () => change('relaying'),
    forwarded: () => change('forwarded'),
    failed() {
      // a connection that has worked until now may work again at once
      if (state === 'connected') begin();
      else if (state !== 'resting') rest();
    },
    rest,
    close: () => stopResting(),
  };
}
