import { createListeners } from '../flow/listeners.ts';
import type { BoardSession } from './ports.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import { countUnsentChanges } from './store/remove-board.ts';
import type { EpochLabel } from './upkeep/duties.ts';

/** What is on its way between this device and the others. */
export type BoardStanding = {
  readonly epoch: EpochLabel | null;
  /** How many changes of this device nobody else can have. */
  readonly unsent: number;
};

export type StandingWatch = {
  readonly now: BoardStanding;
  onChange(listener: () => void): () => void;
  show(epoch: EpochLabel | null): void;
  /** Some may have left. */
  count(): void;
};

/** Counts only while somebody looks. */
export function watchStanding({ boardId, current }: BoardSession, database: PlosketDatabase): StandingWatch {
  const listeners = createListeners('board standing');
  let now: BoardStanding = { epoch: null, unsent: 0 };

  function tell(next: BoardStanding): void {
    const isNew = next.epoch !== now.epoch || next.unsent !== now.unsent;
    now = next;
    if (isNew) listeners.tell();
  }

  function count(): void {
    if (listeners.size === 0) return;
    database
      .read(['batches', 'outbox'], (all) => countUnsentChanges(all.ofBoard(boardId)))
      .then((unsent) => tell({ ...now, unsent }))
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
    show: (epoch) => tell({ ...now, epoch }),
    count,
  };
}
