import type { Clock } from '../../flow/clock.ts';
import { growingWait } from '../../flow/growing-wait.ts';
import { type CallSignal, MOST_CANDIDATES } from './call-signal.ts';

export type SignalChannelNeeds = {
  readonly gen: number;
  /** This side's connection. */
  readonly conn: string;
  /** The far side's connection, when that side opened this generation. Its offer, which comes first, names it. */
  readonly opener?: { readonly conn: string; readonly seq: number } | undefined;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** Passes a signal to relays, which may lose, double and reorder it. */
  transmit(signal: CallSignal): void;
  /**
   * Called once for each signal, in the order of sending. Only a candidate may come twice. Signals from before an answer may be
   * missing, because the answer has made them void.
   */
  deliver(signal: CallSignal): void;
  /** The present description, with the candidates that were found since it was first sent. */
  localDescription(type: 'offer' | 'answer'): string | undefined;
};

/** Makes the signals between two ends of one connection reliable. Each generation has its own channel. */
export type SignalChannel = {
  /** Returns the signal's number. */
  send(signal: CallSignal): number;
  /** Sends a signal once without repeating it, because it would soon be outdated. */
  mention(signal: CallSignal): void;
  receive(signal: CallSignal): void;
  /** Withdraws an offer. */
  drop(seq: number): void;
  /** The far side has just shown that it is there, and has not received a signal which this side repeats more and more rarely. */
  remind(): void;
  /** The relays are back: confirms received signals, and repeats unconfirmed ones. */
  reconnected(): void;
  close(): void;
  /** Null until the far side is known. */
  readonly peerConn: string | null;
  /** The number of this side's last offer, until it is answered. */
  readonly outstandingOffer: number | null;
  /** The number of unconfirmed signals. */
  readonly queueDepth: number;
};

const RESEND = { firstMs: 1000, longestMs: 8000, spread: 0.2 };
const ACK_DELAY_MS = 200;
const SYNC_MS = 2000;
const MOST_EARLY = 64;
/** No offer has this number: receivers confirm an answer to it, and do nothing else. */
const NO_OFFER = Number.MAX_SAFE_INTEGER;

type Sent = CallSignal & { readonly seq: number };

export function createSignalChannel(needs: SignalChannelNeeds): SignalChannel {
  const { gen, conn, opener, clock } = needs;
  let peerConn = opener?.conn ?? null;
  let expected = opener?.seq ?? 1;
  let lastSeq = 0;
  let queue: readonly Sent[] = [];
  let outstandingOffer: number | null = null;
  let attempts = 0;
  let stopResending: (() => void) | null = null;
  let stopAck: (() => void) | null = null;
  let syncedAt = Number.NEGATIVE_INFINITY;
  let remindedAt = Number.NEGATIVE_INFINITY;
  let isClosed = false;
  const early = new Map<number, CallSignal>();

  function transmit(signal: CallSignal): void {
    stopAck?.();
    stopAck = null;
    const ack = expected > 1 ? { ack: expected - 1 } : {};
    needs.transmit({ ...signal, gen, conn, ...(peerConn !== null && { peerConn }), ...ack });
  }

  const sayWhatCame = () => {
    if (expected > 1) transmit({ type: 'ack' });
  };

  function armResending(): void {
    if (queue.length === 0 || stopResending) return;
    stopResending = clock.later(
      () => {
        stopResending = null;
        resend();
        attempts += 1;
        armResending();
      },
      growingWait(RESEND, attempts, needs.random),
    );
  }

  function resend(): void {
    for (const signal of queue) {
      if (signal.type === 'ice') continue;
      const isDescription = signal.type === 'offer' || (signal.type === 'answer' && signal.re !== NO_OFFER);
      const sdp = isDescription ? needs.localDescription(signal.type as 'offer' | 'answer') : undefined;
      transmit({ ...signal, ...(sdp && { sdp }) });
    }
    for (const run of candidateRuns(queue)) transmit(run);
  }

  function keep(unconfirmed: readonly Sent[]): void {
    queue = unconfirmed;
    if (queue.length > 0) return;
    attempts = 0;
    stopResending?.();
    stopResending = null;
  }

  const confirm = (through: number) => keep(queue.filter(({ seq }) => seq > through));

  /** Whether the signal belongs to this connection and is addressed to it. */
  function isOurs(signal: CallSignal): boolean {
    if (signal.peerConn !== undefined && signal.peerConn !== conn) return false;
    // both sides may have opened this generation at once, and then the far side's first connection is not the one that answers
    if (peerConn === null && signal.peerConn === conn) peerConn = signal.conn ?? null;
    return peerConn !== null && signal.conn === peerConn;
  }

  function deliver(signal: CallSignal, seq: number): void {
    expected = seq + 1;
    if (signal.type === 'answer') {
      if (signal.re === undefined || signal.re !== outstandingOffer) return;
      outstandingOffer = null;
      confirm(signal.re);
    }
    needs.deliver(signal);
  }

  function deliverEarly(): void {
    const due = () => [...early].find(([seq, signal]) => firstOf(signal, seq) <= expected);
    for (let next = due(); next; next = due()) {
      const [seq, signal] = next;
      early.delete(seq);
      if (seq >= expected) deliver(signal, seq);
    }
  }

  /**
   * A side that answers has withdrawn its own offers, and has new candidates. So no earlier signal is awaited: an earlier
   * version never repeats the number of such an offer.
   */
  function deliverAnswer(answer: CallSignal, seq: number): void {
    for (const [at, signal] of [...early].sort(([one], [other]) => one - other)) {
      if (at >= seq) break;
      early.delete(at);
      deliver(signal, at);
    }
    deliver(answer, seq);
  }

  return {
    send(signal) {
      if (isClosed) return 0;
      lastSeq += 1;
      const sent = { ...signal, seq: lastSeq };
      if (sent.type === 'offer') outstandingOffer = lastSeq;
      queue = [...queue, sent];
      transmit(sent);
      armResending();
      return lastSeq;
    },
    mention(signal) {
      if (!isClosed) transmit(signal);
    },
    receive(signal) {
      const { seq, ack, type } = signal;
      if (isClosed || signal.gen === undefined || signal.gen > gen) return;
      if (signal.gen < gen) {
        if (clock.steadyMs() < syncedAt + SYNC_MS) return;
        syncedAt = clock.steadyMs();
        needs.transmit({ type: 'sync', gen, conn });
        return;
      }
      if (!isOurs(signal)) return;
      if (ack !== undefined) confirm(ack);
      if (type === 'ack' || type === 'sync') return;
      if (type === 'health' || seq === undefined) return needs.deliver(signal);
      if (seq < expected) return sayWhatCame();

      if (type === 'answer' && signal.re === outstandingOffer) {
        deliverAnswer(signal, seq);
        deliverEarly();
      } else if (firstOf(signal, seq) > expected) {
        if (early.has(seq)) return sayWhatCame();
        early.set(seq, signal);
        const [oldest] = early.keys();
        if (early.size > MOST_EARLY && oldest !== undefined) early.delete(oldest);
      } else {
        deliver(signal, seq);
        deliverEarly();
      }
      // a delivered signal may have closed this channel
      if (!isClosed && expected > 1) stopAck ??= clock.later(sayWhatCame, ACK_DELAY_MS);
    },
    drop(seq) {
      if (outstandingOffer === seq) outstandingOffer = null;
      if (!queue.some((sent) => sent.seq === seq)) return;
      // a receiver that never gets this number would wait for it for ever
      const filler: Sent = { type: 'answer', re: NO_OFFER, seq };
      queue = queue.map((sent) => (sent.seq === seq ? filler : sent));
      transmit(filler);
    },
    remind() {
      const now = clock.steadyMs();
      if (isClosed || attempts === 0 || now < remindedAt + SYNC_MS) return;
      remindedAt = now;
      resend();
    },
    reconnected() {
      if (isClosed) return;
      sayWhatCame();
      resend();
    },
    close() {
      isClosed = true;
      keep([]);
      early.clear();
      outstandingOffer = null;
      stopAck?.();
    },
    get peerConn() {
      return peerConn;
    },
    get outstandingOffer() {
      return outstandingOffer;
    },
    get queueDepth() {
      return queue.length;
    },
  };
}

/** Candidates that are sent again together stand for several numbers. */
const firstOf = ({ type, first }: CallSignal, seq: number): number =>
  type === 'ice' && first !== undefined ? Math.min(first, seq) : seq;

/** Combines only neighbouring candidates, because a signal between two of them would count as received. */
function candidateRuns(queue: readonly Sent[]): readonly CallSignal[] {
  const runs: { type: 'ice'; first: number; seq: number; candidates: string[] }[] = [];
  for (const { type, candidate, seq } of queue) {
    if (type !== 'ice' || candidate === undefined) continue;
    const run = runs.at(-1);
    if (run?.seq === seq - 1 && run.candidates.length < MOST_CANDIDATES) {
      run.seq = seq;
      run.candidates.push(candidate);
    } else {
      runs.push({ type, first: seq, seq, candidates: [candidate] });
    }
  }
  return runs;
}
