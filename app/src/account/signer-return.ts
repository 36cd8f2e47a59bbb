import { type Clock, pause } from '../../../lib/flow/clock.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { AccountContext } from './account-context.ts';

export type SignerReturnNeeds = {
  readonly account: AccountContext;
  readonly clock: Clock;
  readonly window: Window;
  /** Signs in by a signer's answer in the page's address. False when there is none, or it is of no use. Never fails. */
  takeAnswer(): Promise<boolean>;
  /** The signer of the last time. Null when it does not answer now; fails when asking again is of no use. */
  bringBack(): Promise<SignerSession | null>;
  onFailure(error: unknown): void;
};

/** Brings the signer of the last time back by itself. */
export interface SignerReturn {
  /** Settles when the signer is back, or did not come at the first attempt. */
  readonly first: Promise<void>;
  /** Whether the signer is on another device, and may answer any moment. */
  readonly isAwaited: boolean;
  /** Asks it now, and tells whether the person is signed in again. */
  now(): Promise<boolean>;
  /** The same for a person who waits for it: they do so for ten seconds. */
  soon(): Promise<boolean>;
}

const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 300_000;
/** The window gets the focus many times a minute. */
const LEAST_WAIT_MS = 10_000;
const PATIENCE_MS = 10_000;

export function createSignerReturn({ account, clock, window, ...needs }: SignerReturnNeeds): SignerReturn {
  let attempt: Promise<boolean> | null = null;
  let lastAt = Number.NEGATIVE_INFINITY;
  let wait = 0;
  let stopWaiting = () => {};
  let isOver = false;
  /** The person was in a room as somebody else. */
  let isPutOff = false;

  const isHeld = () => account.isInRoom || account.firstToDo() !== null;
  const isAway = () => !account.current && !isOver && account.remembered !== null;
  /** An extension shows its questions, so it is asked once. */
  const isAwaited = () => isAway() && (account.remembered?.method === 'bunker' || isPutOff);

  function now(): Promise<boolean> {
    attempt ??= ask().finally(() => {
      attempt = null;
      waitForNext();
    });
    return attempt;
  }

  async function ask(): Promise<boolean> {
    stopWaiting();
    lastAt = clock.nowMs();
    if (await needs.takeAnswer()) return true;
    isPutOff = isHeld();
    if (isPutOff) return false;
    const away = account.life;
    try {
      const session = await needs.bringBack();
      if (!session) return false;
      const adopted = await account.exclusively(async () => {
        isPutOff = isHeld();
        // The person was quicker, and signed in by hand.
        if (isPutOff || !away.current()) return false;
        await account.resume(session);
        return true;
      });
      if (!adopted) await session.signer.close();
      return adopted ?? false;
    } catch (error) {
      console.warn('The saved sign-in could not be restored:', error);
      isOver = true;
      needs.onFailure(error);
      return false;
    }
  }

  function waitForNext(): void {
    stopWaiting();
    wait = isAwaited() ? Math.min(wait * 2 || FIRST_WAIT_MS, LONGEST_WAIT_MS) : 0;
    if (wait > 0) stopWaiting = clock.later(() => void (isAwaited() && now()), wait);
  }

  function lookAgain(): void {
    const isSeen = window.document.visibilityState === 'visible';
    if (isSeen && isAwaited() && !attempt && clock.nowMs() - lastAt >= LEAST_WAIT_MS) void now();
  }

  for (const event of ['online', 'focus'] as const) window.addEventListener(event, lookAgain);
  window.document.addEventListener('visibilitychange', lookAgain);
  account.onChange(() => {
    if (account.current) isOver = false;
  });

  return {
    first: now().then(() => {}),
    get isAwaited() {
      return isAwaited();
    },
    now,
    soon: () => Promise.race([now(), pause(clock, PATIENCE_MS).then(() => false)]),
  };
}
