import type { CallContext } from '../peers/call-peer.ts';
import { limitOpenings } from '../peers/limit-openings.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { type CarriedPair, createCarriedPair } from './carried-pair.ts';
import { MOST_PAIRS } from './offer.ts';

export type CallForwarderNeeds = {
  /** Whether this device can help more pairs. */
  isOffering(): boolean;
  /** Whether its person allows it. Pairs that already get help continue as long as this is true. */
  isWanted(): boolean;
  /** The device is on the call, and connected directly with this one. */
  isNear(device: string): boolean;
  openConnection(): RTCPeerConnection;
  transmit(recipient: string, signal: CallSignal): void;
  onChange(): void;
};

/** Forwards the calls of other devices that cannot reach each other. */
export type CallForwarder = {
  readonly pairs: readonly Pick<CarriedPair, 'devices'>[];
  /** The number of bytes that were forwarded. */
  readonly bytes: number;
  handleSignal(from: string, signal: CallSignal): void;
  /** Call this when a device has entered or left, or this one should stop helping. */
  follow(): void;
  close(): void;
};

/** Two for each pair, and some more in case one breaks. */
const MOST_OPENINGS = 12;
/**
 * Each pair costs this device a thread, and every member sees the change. So members must not make pairs begin and end all the
 * time.
 */
const MOST_BEGUN = 6;

export function createCallForwarder(context: CallContext, needs: CallForwarderNeeds): CallForwarder {
  const { isNear, transmit, onChange } = needs;
  const pairs = new Map<string, CarriedPair>();
  const mayOpen = limitOpenings(context.clock, MOST_OPENINGS);
  const mayBegin = limitOpenings(context.clock, MOST_BEGUN);
  let bytes = 0;

  const nameOf = (one: string, other: string) => [one, other].sort().join();

  function end(pair: CarriedPair): void {
    const [one, other] = pair.devices;
    if (!pairs.delete(nameOf(one, other))) return;
    pair.close();
    // so that they look for another way at once
    transmit(one, { type: 'assist', assist: other, accept: false });
    transmit(other, { type: 'assist', assist: one, accept: false });
    onChange();
  }

  function admit(one: string, other: string): boolean {
    const name = nameOf(one, other);
    if (pairs.has(name)) return true;
    if (!needs.isOffering() || pairs.size >= MOST_PAIRS) return false;
    if (one === other || !isNear(one) || !isNear(other) || !mayBegin()) return false;
    const pair = createCarriedPair(context, {
      devices: [one, other],
      transmit,
      openConnection() {
        if (!mayOpen()) throw new Error('Those who are helped take too many connections.');
        return needs.openConnection();
      },
      onBytes(more) {
        bytes += more;
      },
      onFailed: () => end(pair),
    });
    pairs.set(name, pair);
    onChange();
    return true;
  }

  return {
    get pairs() {
      return [...pairs.values()];
    },
    get bytes() {
      return bytes;
    },
    handleSignal(from, signal) {
      const { type, assist: other = '' } = signal;
      if (type === 'assist') transmit(from, { type, assist: other, accept: admit(from, other) });
      else pairs.get(nameOf(from, other))?.handleSignal(from, signal);
    },
    follow() {
      for (const pair of pairs.values()) if (!needs.isWanted() || !pair.devices.every(isNear)) end(pair);
    },
    close() {
      for (const pair of pairs.values()) end(pair);
    },
  };
}
