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
  /** The far side goes on with a newer connection, of which it may be about to tell. */
  | 'catch-up'
  /** The far side has not heard of this side's offer, which comes before its own. */
  | 'remind'
  | 'ignore';

export type OfferStanding = {
  readonly standing: StandingConnection | null;
  /** This side gives way when both begin at once. */
  readonly polite: boolean;
  /** The far side has spoken of its connection before: this may be a late copy. */
  readonly isKnown: boolean;
};

export function decideOfferGeneration(
  signal: CallSignal,
  { standing, polite, isKnown }: OfferStanding,
): GenerationDecision {
  const { type, gen = 0, conn, peerConn } = signal;
  const opens = isOpeningOffer(signal);
  if (!standing) return opens ? 'adopt' : 'ignore';
  if (gen > standing.gen) {
    if (opens) return 'adopt';
    return type === 'sync' && !standing.isConnected ? 'catch-up' : 'ignore';
  }
  if (gen < standing.gen) {
    if (standing.peerConn === null) return opens ? 'remind' : 'ignore';
    if (isKnown) return 'receive';
    // a program that was started anew, and knows nothing of what came before
    return opens ? 'open-next' : 'ignore';
  }
  if (conn === standing.peerConn) return 'receive';
  if (peerConn === standing.conn) {
    if (standing.peerConn === null) return 'receive';
    // a second connection answers this one: the far side was started anew, and knows nothing of the first
    return standing.isConnected ? 'ignore' : 'open-next';
  }
  if (!opens || peerConn !== undefined) return 'ignore';
  if (standing.peerConn !== null) return isKnown ? 'ignore' : 'open-next';
  return polite ? 'adopt' : 'remind';
}

export const isOpeningOffer = (signal: CallSignal): signal is OpeningOffer =>
  signal.type === 'offer' &&
  signal.sdp !== undefined &&
  signal.gen !== undefined &&
  signal.slots !== undefined &&
  signal.conn !== undefined &&
  signal.seq !== undefined;
