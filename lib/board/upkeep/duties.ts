import { type Clock, every } from '../../flow/clock.ts';
import type { Life } from '../../flow/life.ts';

/** The names by which duties are called when something has happened that concerns them. */
export type DutyName =
  | 'closing'
  | 'device approval'
  | 'epoch'
  | 'give back'
  | 'join requests'
  | 'keeper'
  | 'look back'
  | 'newcomers'
  | 'relays'
  | 'security'
  | 'unseen texts';

/** Makes the named duties run now. */
export type CallDuties = (...names: readonly DutyName[]) => void;

/** One kind of recurring work that keeps a board in step. */
export type Duty = {
  readonly name: DutyName;
  /** The duty waits while one of these is missing. */
  readonly needs: readonly DutyNeed[];
  /** One duty of a lane runs at a time, in the order in which they were handed in. */
  readonly lane: 'epoch' | 'keeper' | 'relays' | 'signer' | 'snapshot';
  run(signal: AbortSignal): Promise<DutyResult>;
};

export type DutyNeed = 'visible' | 'online' | 'signer';

export type DutyResult = {
  /** The duty runs again after so many milliseconds, unless it is called before. */
  readonly again: number;
  /** The label that the screen shows from now on. Without it, the present one stays. */
  readonly show?: EpochLabel | null;
};

/** The board's state on its way into another epoch. */
export type EpochLabel =
  | 'change-held'
  | 'deep-loss'
  | 'stale-chain'
  | 'fork'
  | 'needs-signer'
  | 'switching'
  | 'waiting-keeper'
  | 'following'
  | 'relays-changing'
  | 'record-unsupported'
  | 'key-needed'
  | 'key-needed-keeper'
  | 'key-needed-held';

export type DutiesNeeds = {
  /** The life of the board. All duties end with it. */
  readonly life: Pick<Life, 'signal' | 'current' | 'onClose'>;
  readonly clock: Clock;
  has(need: DutyNeed): boolean;
  show(label: EpochLabel | null): void;
};

const FAILED_AGAIN_MS = 30_000;
/** A look at all duties in between, for changes that call none of them. */
const LOOK_AGAIN_MS = 20_000;

/** Runs each duty when it is due or called, for as long as the board is open. Gives what calls them. */
export function startDuties(duties: readonly Duty[], { life, clock, has, show }: DutiesNeeds): CallDuties {
  const dueAt = new Map(duties.map(({ name }) => [name, 0]));
  const busy = new Set<Duty['lane']>();
  let stopWaiting = () => {};

  const isDue = ({ name, needs }: Duty) => (dueAt.get(name) ?? 0) <= clock.steadyMs() && needs.every(has);

  async function run({ name, run: work }: Duty): Promise<void> {
    // a call from now on brings news that this run does not have
    dueAt.set(name, Number.POSITIVE_INFINITY);
    let again = FAILED_AGAIN_MS;
    try {
      const result = await work(life.signal);
      again = result.again;
      if (!life.current()) return;
      if (result.show !== undefined) show(result.show);
    } catch (error) {
      if (life.current()) console.warn(`boards: ${name} is held:`, error);
    }
    dueAt.set(name, Math.min(dueAt.get(name) ?? 0, clock.steadyMs() + again));
  }

  async function work(lane: Duty['lane']): Promise<void> {
    if (busy.has(lane)) return;
    busy.add(lane);
    const next = () => duties.find((duty) => duty.lane === lane && life.current() && isDue(duty));
    for (let duty = next(); duty; duty = next()) await run(duty);
    busy.delete(lane);
    look();
  }

  function look(): void {
    if (!life.current()) return;
    for (const duty of duties) if (isDue(duty)) void work(duty.lane);
    stopWaiting();
    const now = clock.steadyMs();
    const waits = [...dueAt.values()].map((at) => at - now).filter((ms) => ms > 0 && ms < LOOK_AGAIN_MS);
    stopWaiting = waits.length > 0 ? clock.later(look, Math.min(...waits)) : () => {};
  }

  life.onClose(every(clock, LOOK_AGAIN_MS, look));
  life.onClose(() => stopWaiting());
  look();
  return (...names) => {
    for (const name of names) dueAt.set(name, 0);
    look();
  };
}
