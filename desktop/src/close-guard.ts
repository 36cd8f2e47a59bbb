import type { RelayHosting } from './call-relay/relay-hosting.ts';
import type { CallState } from './call-state.ts';
import type { Question } from './shell/shell.ts';

/**
 * Everything that may keep the program open: a call, this computer's call relay that has to stop first, and unsent work.
 * The person can end the chain at each question, and then the program goes on as before.
 */
export interface CloseGuard {
  /** True from the moment the person quits the program until it ends, or until they choose to stay. */
  readonly quitting: boolean;
  /** True also while a closing window still asks, or waits for the call relay. */
  readonly leaving: boolean;
  quit(): Promise<boolean>;
  close(): Promise<boolean>;
  /** The page objects to being closed. */
  unload(): Promise<boolean>;
}

export type CloseGuardNeeds = {
  readonly call: CallState;
  readonly hosting: RelayHosting;
  suspended(): boolean;
  /** Whether the main window is still open. */
  hasWindow(): boolean;
  /** Asks the person over the main window. Without a window, gives the safe answer. */
  ask(question: Question): Promise<number>;
};

const LEAVE_CALL_DETAIL = 'The call on this device will end. Your other devices and everyone else stay connected.';
const UNSENT_DETAIL = 'Your current draft or unfinished work may be lost.';

export const RELAY_STILL_RUNS: Question = {
  message: 'The call relay has not stopped',
  detail: 'Quendle will remain open because native process exit has not been confirmed. Try Stop again before closing.',
  buttons: ['OK'],
};

export function createCloseGuard({ call, hosting, suspended, hasWindow, ask }: CloseGuardNeeds): CloseGuard {
  let quitting = false;
  let confirmedCall: number | undefined;
  let stays = 0;
  let pending: Promise<boolean> | undefined;

  const confirm = async (message: string, detail: string) =>
    (await ask({ message, detail, buttons: ['Stay', 'Close Quendle'] })) === 1;

  function stay(): false {
    stays++;
    quitting = false;
    confirmedCall = undefined;
    // Only a relay that was held off is resumed: one that still carries a call would cut its members off.
    if (hosting.state().blocked && !suspended()) void hosting.resume({ restart: true });
    return false;
  }

  async function leaveCall(): Promise<boolean> {
    if (!call.active || confirmedCall === call.generation) return true;
    const asked = call.generation;
    if (!(await confirm('Leave the call and close Quendle?', LEAVE_CALL_DETAIL))) return false;
    confirmedCall = asked;
    return true;
  }

  async function leave(): Promise<boolean> {
    if (!(await leaveCall())) return stay();
    if (!hosting.state().available) return true;
    const before = stays;
    const stopped = await hosting.stop({ block: true });
    if (stays !== before) return false;
    if (stopped) return true;
    stay();
    await ask(RELAY_STILL_RUNS);
    return false;
  }

  /** A second press of the close button while the first still asks or waits changes nothing. */
  function once(): Promise<boolean> {
    if (pending) return Promise.resolve(false);
    pending = leave().finally(() => {
      pending = undefined;
    });
    return pending;
  }

  return {
    get quitting() {
      return quitting;
    },
    get leaving() {
      return quitting || pending !== undefined;
    },
    async quit() {
      // the window has closed with its question: the program would go on without one
      if (!hasWindow()) await pending;
      quitting = true;
      return once();
    },
    close: once,
    unload: async () => (await confirm('Close with unsent work?', UNSENT_DETAIL)) || stay(),
  };
}
