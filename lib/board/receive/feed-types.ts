/** The events that arrive on a board while it is open. */
export type BoardFeed = {
  /** Whether the relay has been heard without a gap since all that it holds was read. */
  isCaughtUp(relay: string): boolean;
  /**
   * Reads what was missed from relays whose line broke, or with `full` all that each relay holds. Gives the relays that are caught up then,
   * or have given all. Throws `OwnClockRepairError` when relays hold edits of this device that it has lost.
   */
  catchUp(how?: { readonly full?: boolean; readonly signal?: AbortSignal }): Promise<readonly string[]>;
  /** By how much members' clocks differ from this one, as their latest events show. */
  clockSamples(): readonly ClockSample[];
};

export type ClockSample = {
  /** The public key of the person whose clock it is. */
  readonly source: string;
  /** The difference in seconds, above 0 when the other clock is ahead. */
  readonly offsetSeconds: number;
};

/** This device has lost edits that relays still have. It must find them before it writes again. */
export class OwnClockRepairError extends Error {
  override readonly name = 'OwnClockRepairError';

  constructor() {
    super('Sender update tail needs own-clock repair');
  }
}
