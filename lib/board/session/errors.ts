import type { BoardHold } from '../ports.ts';
import type { WriterHold } from '../view.ts';

/** Another window writes on the board now, or this one has closed it. Nothing was stored. */
export class WriterFenceError extends Error {
  override readonly name = 'WriterFenceError';

  constructor() {
    super('board writer fence was replaced');
  }
}

/** This device may not write on the board for now. */
export class WriterHoldError extends Error {
  override readonly name = 'WriterHoldError';
  readonly reason: WriterHold;

  constructor(reason: WriterHold) {
    super(`board writer held: ${reason}`);
    this.reason = reason;
  }
}

export class BoardEndedError extends Error {
  override readonly name = 'BoardEndedError';

  constructor() {
    super('This device was removed from the board and is read-only');
  }
}

/** Nothing may be sent for now. The sender tries again later: a hold is never a sign of damage. */
export class BoardHeldError extends Error {
  override readonly name = 'BoardHeldError';
  readonly hold: BoardHold;

  constructor(hold: BoardHold) {
    super(textOf(hold));
    this.hold = hold;
  }
}

const UNCLEAR = 'Authenticated sender observations need reconciliation';

function textOf(hold: BoardHold): string {
  switch (hold.reason) {
    case 'epoch-entry':
      return 'Board is entering a new epoch; its closing cut has not been found clean';
    case 'later-epoch':
    case 'competing-epoch':
      return UNCLEAR;
    case 'fork-at-checkpoint':
      return 'A rekey competes with the one this device joined on';
    case 'record-change':
      return 'A later board record of this epoch is waiting to be installed';
    case 'record-unsupported':
      return `A later board record of this epoch changes ${hold.field}, which this version cannot follow`;
    case 'keeper-rekey':
      return `board is held for the keeper rekey into epoch ${hold.epoch}`;
  }
}
