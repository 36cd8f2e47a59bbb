import { createTimer } from '../../flow/timer.ts';
import { BoardEndedError, BoardHeldError, WriterHoldError } from '../session/errors.ts';
import { createSendPass, type PassResult, type SendPassNeeds } from './send-pass.ts';
import { holdOfFailure, type SendingHold } from './sending-hold.ts';

export type EditSenderNeeds = SendPassNeeds & {
  isOnline(): boolean;
  /** Looks for edits of this device that it has lost. Gives null once it is putting them back, and else why it can't. */
  recoverOwnClock(signal: AbortSignal): Promise<string | null>;
  onStatus?(status: SenderStatus): void;
};

export type SenderStatus =
  | { readonly state: 'sending' | 'idle' }
  | { readonly state: 'held'; readonly hold: SendingHold; readonly error?: unknown };

export type EditSender = {
  /** Resolves when all that waits now has been tried. Fails with what went wrong. */
  flushNow(): Promise<void>;
  /** For when the window is hidden, or the network is back. */
  wake(): void;
  /** May be called twice. */
  close(): void;
};

/** How long the sender waits for another edit, and how long at most since the first one. */
const QUIET_MS = 300;
const LONGEST_QUIET_MS = 500;
/** What others write is nothing to send, but in time this device tells how the board looks here. */
const AFTER_OTHERS_MS = 60_000;

const OFFLINE_MS = 5_000;
const FIRST_FAILURE_MS = 5_000;
const LONGEST_FAILURE_MS = 60_000;
/** Holds about which only a newer version, or the keeper, can change something. */
const LASTING_HOLDS = new Set<string>(['fork-at-checkpoint', 'record-unsupported']);
const LASTING_HOLD_MS = 3_600_000;
const RECOVERING_MS = 100;
const NOT_RECOVERED_MS = 60_000;

/** Sends the edits of this device for as long as the board is open here. */
export function startBoardEditSender(needs: EditSenderNeeds): EditSender {
  const { session, person, clock, onStatus } = needs;
  const ended = new AbortController();
  const signals = [ended.signal, session.signal, ...(person.signal ? [person.signal] : [])];
  const signal = AbortSignal.any(signals);
  const pass = createSendPass(needs);
  const timer = createTimer(clock, () => void flushNow().catch(() => {}));
  let running: Promise<void> | undefined;
  let isAskedAgain = false;
  let firstEditAt: number | null = null;
  let failures = 0;
  let heldUntil = 0;

  function close(): void {
    ended.abort(new Error('Sender runtime closed'));
    timer.stop();
    stopHearing();
  }

  function hearOfOthersEdit(): void {
    timer.setWithin(Math.max(AFTER_OTHERS_MS, heldUntil - clock.steadyMs()));
  }

  function hearOfOwnEdit(): void {
    if (running) {
      isAskedAgain = true;
      return;
    }
    const now = clock.steadyMs();
    firstEditAt ??= now;
    timer.set(Math.max(Math.min(now + QUIET_MS, firstEditAt + LONGEST_QUIET_MS), heldUntil) - now);
  }

  async function flushNow(): Promise<void> {
    signal.throwIfAborted();
    timer.stop();
    firstEditAt = null;
    if (running) {
      isAskedAgain = true;
      return running;
    }
    running = run().finally(() => {
      running = undefined;
    });
    return running;
  }

  async function run(): Promise<void> {
    do {
      isAskedAgain = false;
      onStatus?.({ state: 'sending' });
      try {
        const { againMs, held } = await runPass();
        signal.throwIfAborted();
        [failures, heldUntil] = [0, 0];
        onStatus?.(held ? { state: 'held', hold: held } : { state: 'idle' });
        if (againMs !== undefined) timer.setWithin(againMs);
      } catch (error) {
        fail(error);
        throw error;
      }
    } while (isAskedAgain);
  }

  async function runPass(): Promise<PassResult> {
    if (!needs.isOnline()) return { againMs: OFFLINE_MS };
    try {
      return await pass(signal);
    } catch (error) {
      if (!isOwnClockBehind(error)) throw error;
      const problem = await needs.recoverOwnClock(signal);
      if (problem === null) return { againMs: RECOVERING_MS, held: holdOfFailure(error) };
      return { againMs: NOT_RECOVERED_MS, held: { why: 'other', reason: problem } };
    }
  }

  function fail(error: unknown): void {
    if (signal.aborted) return;
    failures += 1;
    const isLasting = error instanceof BoardHeldError && LASTING_HOLDS.has(error.hold.reason);
    const waitMs = isLasting ? LASTING_HOLD_MS : Math.min(FIRST_FAILURE_MS * 2 ** (failures - 1), LONGEST_FAILURE_MS);
    heldUntil = clock.steadyMs() + waitMs;
    onStatus?.({ state: 'held', hold: holdOfFailure(error), error });
    if (error instanceof BoardEndedError) close();
    else timer.set(waitMs);
  }

  const stopHearing = session.onEdit((writer) => (writer === 'this-device' ? hearOfOwnEdit() : hearOfOthersEdit()));
  signal.addEventListener('abort', close, { once: true });
  session.onClose(close);
  if (signal.aborted) close();
  else timer.set(0);
  return { flushNow, wake: () => timer.set(0), close };
}

const isOwnClockBehind = (error: unknown): boolean =>
  (error as Partial<Error> | null)?.name === 'OwnClockRepairError' ||
  (error instanceof WriterHoldError && error.reason === 'last-id-catchup');
