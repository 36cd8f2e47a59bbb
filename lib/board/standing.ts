import { type Clock, every, nowSeconds, type Seconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { BoardSession } from './ports.ts';
import { countWaiting, mayBeOut } from './remove-from-device/remove-board.ts';
import { hasArrived } from './send/receipts.ts';
import type { SendingHold } from './send/sending-hold.ts';
import type { PlosketDatabase } from './store/open-database.ts';
import type { EpochLabel } from './upkeep/duties.ts';
import type { SignerTrouble } from './upkeep/signer-trouble.ts';

/** What is on its way between this device and the others. */
export type BoardStanding = {
  readonly epoch: EpochLabel | null;
  /** How many changes of this device no relay can have. */
  readonly unsent: number;
  /** How many no relay has given back yet: others may not get them. */
  readonly undelivered: number;
  /** Why these do not leave. */
  readonly hold: SendingHold | null;
  /** Changes by others wait until the clock of this device has come to their dates. One of the clocks is wrong. */
  readonly hasLateNews: boolean;
  /** How it goes with a board that differs from those of others. "out-of-step": nothing that this device can do has helped. */
  readonly repair: 'repairing' | 'waiting-snapshot' | 'out-of-step' | null;
  /** How many changes of this device had no place any more when the board was built anew. */
  readonly unrestored: number;
  /** Changes wait until the person's signer vouches for this device once more. */
  readonly needsApproval: boolean;
  /** Why the signer did not do so when it was asked last. */
  readonly signerTrouble: SignerTrouble | null;
  /** The board is too large for relays alone, so newcomers find no snapshot of it. */
  readonly isTooLarge: boolean;
  /** The keeper wanted to close the board, and has changed its key on another device since: so it stays open. */
  readonly isCloseCalledOff: boolean;
};

export type StandingWatch = {
  readonly now: BoardStanding;
  onChange(listener: () => void): () => void;
  show(news: Partial<Omit<BoardStanding, Counted>>): void;
  /** Counts anew what waits. */
  count(): void;
};

type Counted = 'unsent' | 'undelivered' | 'hasLateNews';

const COUNT_EACH_MS = 60_000;
/** A member whose clock is ahead by more sends everything once more once it has been set, so their misdated changes are no news. */
const LATE_SECONDS: Seconds = 24 * 60 * 60;

const NOTHING: BoardStanding = {
  epoch: null,
  unsent: 0,
  undelivered: 0,
  hold: null,
  hasLateNews: false,
  repair: null,
  unrestored: 0,
  needsApproval: false,
  signerTrouble: null,
  isTooLarge: false,
  isCloseCalledOff: false,
};

type StandingNeeds = {
  readonly session: BoardSession;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
};

/** Follows how the board stands. It counts what waits only while there is a listener. */
export function watchStanding({ session, database, clock }: StandingNeeds): StandingWatch {
  const { boardId, current } = session;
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
      .read(['batches', 'future', 'outbox'], async (all) => {
        const rows = all.ofBoard(boardId);
        const [outbox, batches] = [await rows.outbox.all(), await rows.all('batches')];
        const latest = nowSeconds(clock) + LATE_SECONDS;
        return {
          unsent: countWaiting(outbox, batches.filter(mayBeOut)),
          undelivered: countWaiting(outbox, batches.filter(hasArrived)),
          hasLateNews: (await rows.all('future')).some(({ at }) => at < latest),
        };
      })
      .then(tell)
      .catch((error) => current() && console.warn('boards: what waits is not counted:', error));
  }

  session.onClose(every(clock, COUNT_EACH_MS, count));
  session.onClose(
    session.onEdit((writer) => {
      // the next count finds out whether it has left by then
      if (writer === 'this-device' && listeners.size > 0) tell({ undelivered: now.undelivered + 1 });
    }),
  );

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
