import { createListeners } from '../flow/listeners.ts';
import type { BoardSession } from './ports.ts';
import { countUnsentChanges } from './remove-from-device/remove-board.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import type { EpochLabel } from './upkeep/duties.ts';

/** What is on its way between this device and the others. */
export type BoardStanding = {
  readonly epoch: EpochLabel | null;
  /** How many changes of this device no relay can have. */
  readonly unsent: number;
  /** How it goes with a board that differs from those of others. "out-of-step": nothing that this device can do has helped. */
  readonly repair: 'repairing' | 'waiting-snapshot' | 'out-of-step' | null;
  /** How many changes of this device had no place any more when the board was built anew. */
  readonly unrestored: number;
  /** Changes wait until the person's signer vouches for this device once more. */
  readonly needsApproval: boolean;
  /** The board is too large for relays alone, so newcomers find no snapshot of it. */
  readonly isTooLarge: boolean;
  /** The keeper wanted to close the board, and has changed its key on another device since: so it stays open. */
  readonly isCloseCalledOff: boolean;
};

export type StandingWatch = {
  readonly now: BoardStanding;
  onChange(listener: () => void): () => void;
  show(news: Partial<Omit<BoardStanding, 'unsent'>>): void;
  /** Counts the unsent changes anew. */
  count(): void;
};

const NOTHING: BoardStanding = {
  epoch: null,
  unsent: 0,
  repair: null,
  unrestored: 0,
  needsApproval: false,
  isTooLarge: false,
  isCloseCalledOff: false,
};

/** Follows how the board stands. It counts unsent changes only while there is a listener. */
export function watchStanding({ boardId, current }: BoardSession, database: PlosketDatabase): StandingWatch {
  const listeners = createListeners('board standing');
  let now = NOTHING;

  function tell(news: Partial<BoardStanding>): void {
    const next = { ...now, ...news };
    const isNew = JSON.stringify(next) !== JSON.stringify(now);
    now = next;
    if (isNew) listeners.tell();
  }

  function count(): void {
    if (listeners.size === 0) return;
    database
      .read(['batches', 'outbox'], (all) => countUnsentChanges(all.ofBoard(boardId)))
      .then((unsent) => tell({ unsent }))
      .catch((error) => current() && console.warn('boards: what waits is not counted:', error));
  }

  return {
    get now() {
      return now;
    },
    onChange(listener) {
      const leave = listeners.add(listener);
      count();
      return leave;
    },
    show: tell,
    count,
  };
}
