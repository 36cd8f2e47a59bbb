/** What arrives on a board while it is open. */
export type BoardFeed = {
  /** Whether the relay has been heard without a gap since all that it holds was read. */
  isCaughtUp(relay: string): boolean;
  /**
   * Reads what was missed of the relays whose line broke, or all that each of them holds. Gives those that are caught up then, or have
   * given all. Throws `OwnClockRepairError` when they hold edits of this device that it has lost.
   */
  catchUp(how?: { readonly full?: boolean; readonly signal?: AbortSignal }): Promise<readonly string[]>;
  /** By how much the clocks of people differ from this one, as their last words show. */
  clockSamples(): readonly ClockSample[];
};

export type ClockSample = {
  /** A person. */
  readonly source: string;
  /** Above 0 when their clock is ahead. */
  readonly offsetSeconds: number;
};

/** This device has lost edits that others have. It must find them before it writes again. */
export class OwnClockRepairError extends Error {
  override readonly name = 'OwnClockRepairError';

  constructor() {
    super('Sender update tail needs own-clock repair');
  }
}
