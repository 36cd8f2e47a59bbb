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
  /** The far side's connection. Null while no answer to this side's opening offer has come. */
  readonly peerConn: string | null;
  readonly isConnected: boolean;
};

export type GenerationDecision =
  /** The signal belongs to the present connection. */
  | 'receive'
  /** Accepts the offered connection instead of the present one. */
  | 'adopt'
  /** The two sides no longer mean the same connection, and need a new one. */
  | 'open-next'
  /** The far side has a newer connection, whose offer may still be on its way. */
  | 'catch-up'
  /** The far side has not received this side's offer, which counts before its own. */
  | 'remind'
  | 'ignore';

export type OfferStanding = {
  readonly standing: StandingConnection | null;
  /** This side gives way when both begin at once. */
  readonly polite: boolean;
  /** The far side has named its connection before, so this may be a late copy. */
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
    // a program that was restarted, and knows nothing of the earlier connections
    return opens ? 'open-next' : 'ignore';
  }
  if (conn === standing.peerConn) return 'receive';
  if (peerConn === standing.conn) {
    if (standing.peerConn === null) return 'receive';
    // a second connection answers this one: the far side was restarted, and does not know the first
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
