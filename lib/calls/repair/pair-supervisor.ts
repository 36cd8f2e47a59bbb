import { type Clock, every } from '../../flow/clock.ts';
import type { TrackRole } from '../../room/wire/roster-entry.ts';
import { createRepairLadder, type RepairStep } from './repair-ladder.ts';
import { createSlotHealth, type SlotReading } from './slot-health.ts';

/** One of the consecutive connections between two devices. */
export type SupervisedConnection = {
  readonly isConnected: boolean;
  /** Null while it has no statistics. */
  read(): Promise<Pick<SlotReading, 'stats' | 'slots' | 'sent'> | null>;
  /** Tells the far side which tracks do not arrive. */
  report(dead: readonly TrackRole[]): void;
  restart(): void;
};

export type PairSupervisorNeeds = {
  readonly clock: Clock;
  /** The present connection. */
  connection(): SupervisedConnection | null;
  /** The tracks that the far side announces. */
  announced(): ReadonlySet<TrackRole>;
  isRelayed(): boolean;
  rebuild(): void;
  giveUp(): void;
};

const LOOK_MS = 2000;

/** Checks every few seconds whether the present connection carries media, and repairs it. Returns a function that ends this. */
export function supervisePair(needs: PairSupervisorNeeds): () => void {
  const { clock, connection, announced, rebuild, giveUp } = needs;
  const ladder = createRepairLadder(needs.isRelayed);
  let watched: SupervisedConnection | null = null;
  let health = createSlotHealth();
  let isOwnRebuild = false;
  let isReading = false;

  async function look(): Promise<void> {
    const standing = connection();
    if (!standing?.isConnected || isReading) return;
    if (standing !== watched) {
      watched = standing;
      health = createSlotHealth();
      // a connection that was opened for a repair has yet to prove itself
      if (!isOwnRebuild) ladder.reset();
      isOwnRebuild = false;
    }
    isReading = true;
    const reading = await standing.read().catch(() => null);
    isReading = false;
    if (!reading || connection() !== standing) return;
    const step = ladder.observe(health({ ...reading, at: clock.steadyMs(), announced: announced() }));
    if (step) take(step, standing);
  }

  function take(step: RepairStep, standing: SupervisedConnection): void {
    if (step.do === 'report') standing.report(step.dead);
    else if (step.do === 'restart') standing.restart();
    else if (step.do === 'rebuild') {
      isOwnRebuild = true;
      rebuild();
    } else giveUp();
  }

  return every(clock, LOOK_MS, () => void look());
}
