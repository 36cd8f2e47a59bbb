import { createListeners, type Listeners } from '../flow/listeners.ts';
import type { RekeyLedger } from './rekey-ledger.ts';
import type { EpochGap } from './session-options.ts';

/** What became of the room's key while this device was there. Times are whole seconds. */
export type LockNews =
  | {
      readonly is: 'moved';
      readonly at: number;
      readonly epoch: number;
      readonly removed: readonly string[];
      /** The admin who asked for it, when that is known. */
      readonly by?: string | undefined;
    }
  /** This device was handed no keys for a part of what was said. */
  | { readonly is: 'gap'; readonly at: number };

export type LockWatch = {
  readonly onNews: Listeners<[LockNews]>['add'];
  /** The device knows for the first time where the room is. */
  begin(now: number): void;
  /** The room has another key. */
  moved(): void;
  gap(gap: EpochGap): void;
};

/** The clock of whoever changes the key may be behind. */
const TOLERANCE_SECONDS = 60;

export function watchLock(rekeys: RekeyLedger['read']): LockWatch {
  const listeners = createListeners<[LockNews]>('room lock');
  const told = new Set<string>();
  let begunAt: number | null = null;

  return {
    onNews: listeners.add,
    begin(now) {
      if (begunAt !== null) return;
      begunAt = now;
      for (const { event } of rekeys()) told.add(event.id);
    },
    moved() {
      if (begunAt === null) return;
      for (const { event, notice } of rekeys()) {
        const { at, epoch, removed, by, scheduled } = notice;
        // those that are older have been caught up with
        if (told.has(event.id) || at < begunAt - TOLERANCE_SECONDS) continue;
        told.add(event.id);
        if (!scheduled) listeners.tell({ is: 'moved', at, epoch, removed, by });
      }
    },
    gap({ from, at }) {
      // whoever is here for the first time has missed nothing
      if (from > 0) listeners.tell({ is: 'gap', at });
    },
  };
}
