import type { Seconds } from '../flow/clock.ts';
import { createListeners, type Listeners } from '../flow/listeners.ts';
import type { RekeyLedger } from './rekey-ledger.ts';
import type { EpochGap } from './session-options.ts';

/** Changes of the room's key while this device was present. */
export type LockNews =
  | {
      readonly is: 'moved';
      readonly at: Seconds;
      readonly epoch: number;
      readonly removed: readonly string[];
      /** The admin who asked for the change, when that is known. */
      readonly by?: string | undefined;
    }
  /** This device got no keys for a part of the conversation. */
  | { readonly is: 'gap'; readonly at: Seconds };

export type LockWatch = {
  readonly onNews: Listeners<[LockNews]>['add'];
  /** Called when the device first knows the room's present key. */
  begin(now: Seconds): void;
  /** Called when the room has another key. */
  moved(): void;
  gap(gap: EpochGap): void;
};

/** The clock of the device that changes the key may be slow. */
const TOLERANCE_SECONDS = 60;

export function watchLock(rekeys: RekeyLedger['read']): LockWatch {
  const listeners = createListeners<[LockNews]>('room lock');
  const told = new Set<string>();
  let begunAt: Seconds | null = null;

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
        // older rekeys were made before this visit
        if (told.has(event.id) || at < begunAt - TOLERANCE_SECONDS) continue;
        told.add(event.id);
        if (!scheduled) listeners.tell({ is: 'moved', at, epoch, removed, by });
      }
    },
    gap({ from, at }) {
      // a device that is here for the first time has missed nothing
      if (from > 0) listeners.tell({ is: 'gap', at });
    },
  };
}
