/*
 * Turns the running byte counters in WebRTC statistics into rates, and sums them up as the
 * Capacity that goes into a device's offer. Each update stores a connection's newest totals and
 * compares them with the previous ones; capacity then drops connections without recent reports and
 * adds up the rest. A rate needs two reports, so a new connection counts for nothing until its
 * second.
 */
import type { Capacity } from './offer.ts';

/** One entry of the engine's statistics. */
type Stats = Readonly<Record<string, unknown>>;

type Totals = { readonly sent: number; readonly received: number; readonly uplinkBps: number; readonly atMs: number };
type Measured = { readonly sendBps: number; readonly receiveBps: number; readonly uplinkBps: number };

const SHORTEST_MS = 500;
const STALE_MS = 30_000;

/**
 * Number.isFinite converts nothing, so text, a missing field, NaN and infinity count as 0, and so
 * do negative values.
 */
const amount = (value: unknown) => (Number.isFinite(value) ? Math.max(0, Number(value)) : 0);

function totalsOf(report: readonly Stats[], atMs: number): Totals {
  const sum = (type: string, field: string) =>
    report.reduce((total, each) => total + (each.type === type ? amount(each[field]) : 0), 0);
  // With no succeeded pair, the leading 0 in Math.max is what keeps the estimate from being
  // -Infinity.
  const ways = report.filter(({ type, state }) => type === 'candidate-pair' && state === 'succeeded');
  return {
    sent: sum('outbound-rtp', 'bytesSent'),
    received: sum('inbound-rtp', 'bytesReceived'),
    uplinkBps: Math.max(0, ...ways.map(({ availableOutgoingBitrate }) => amount(availableOutgoingBitrate))),
    atMs,
  };
}

/** How much this device sends and could send, over all its connections. Times come from a clock that never goes back. */
export class UplinkMeter {
  readonly #connections = new Map<string, { readonly totals: Totals; readonly measured: Measured | null }>();

  update(connection: string, report: readonly Stats[], nowMs: number): void {
    const totals = totalsOf(report, nowMs);
    const before = this.#connections.get(connection);
    const seconds = before ? (nowMs - before.totals.atMs) / 1000 : 0;
    // Bytes become bits: 250,000 more bytes in 2 seconds give 1,000,000 bit/s. A total that falls,
    // as when a stream leaves the report, gives 0.
    const rate = (now: number, then: number) => Math.max(0, ((now - then) * 8) / seconds);
    const measured =
      before && seconds * 1000 >= SHORTEST_MS
        ? {
            sendBps: rate(totals.sent, before.totals.sent),
            receiveBps: rate(totals.received, before.totals.received),
            uplinkBps: totals.uplinkBps,
          }
        : (before?.measured ?? null);
    this.#connections.set(connection, { totals, measured });
  }

  forget(connection: string): void {
    this.#connections.delete(connection);
  }

  capacity(nowMs: number): Capacity {
    for (const [connection, { totals }] of this.#connections) {
      if (nowMs - totals.atMs > STALE_MS) this.forget(connection);
    }
    const measured = [...this.#connections.values()].flatMap((each) => each.measured ?? []);
    const sum = (field: keyof Measured) => measured.reduce((total, each) => total + each[field], 0);
    const peers = measured.filter(({ sendBps, receiveBps }) => sendBps + receiveBps > 0).length;
    // With 2,000,000 bit/s sent and 3,000,000 received over two connections with traffic, this is
    // 1,500,000.
    const perPeerBps = peers > 0 ? Math.round(Math.max(sum('sendBps'), sum('receiveBps')) / peers) : 0;
    return { uplinkBps: Math.round(sum('uplinkBps')), peers, perPeerBps };
  }
}
