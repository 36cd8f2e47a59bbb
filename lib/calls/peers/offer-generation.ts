import type { CallSignal, SlotMap } from '../signals/call-signal.ts';

/** An offer that opens a connection. */
export type OpeningOffer = CallSignal & {
  readonly sdp: string;
  readonly gen: number;
  readonly conn: string;
  readonly seq: number;
  readonly slots: SlotMap;
};

/** The connection that this side has. */
export type StandingConnection = {
  /** Two devices number their connections together. */
  readonly gen: number;
  readonly conn: string;
  /** The far side's. Null while nothing has come back on this side's opening offer. */
  readonly peerConn: string | null;
  readonly isConnected: boolean;
};

export type GenerationDecision =
  /** It belongs to the connection that stands. */
  | 'receive'
  /** Takes up the offered connection in place of the one that stands. */
  | 'adopt'
  /** The two sides no longer mean the same connection, and need a new one. */
  | 'open-next'
  | 'ignore';

/** `polite` is the side that gives way when both begin at once. */
export function decideOfferGeneration(
  signal: CallSignal,
  standing: StandingConnection | null,
  polite: boolean,
): GenerationDecision {
  const { type, gen = 0, conn, peerConn } = signal;
  const opens = isOpeningOffer(signal);
  if (!standing) return opens ? 'adopt' : 'ignore';
  if (gen < standing.gen || (gen === standing.gen && conn === standing.peerConn)) return 'receive';
  if (gen > standing.gen) {
    if (opens) return 'adopt';
    return type === 'sync' && !standing.isConnected ? 'open-next' : 'ignore';
  }
  if (peerConn === standing.conn) {
    if (standing.peerConn === null) return 'receive';
    // a second connection answers this one: the far side was started anew, and knows nothing of the first
    return standing.isConnected ? 'ignore' : 'open-next';
  }
  if (!opens || peerConn !== undefined) return 'ignore';
  if (standing.peerConn !== null) return 'open-next';
  return polite ? 'adopt' : 'ignore';
}

export const isOpeningOffer = (signal: CallSignal): signal is OpeningOffer =>
  signal.type === 'offer' &&
  signal.sdp !== undefined &&
  signal.gen !== undefined &&
  signal.slots !== undefined &&
  signal.conn !== undefined &&
  signal.seq !== undefined;
