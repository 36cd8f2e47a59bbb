import type { RelayPairing } from '../../../lib/desktop-bridge.ts';
import { untilTomorrow } from './daily-use.ts';
import type { RelayIdentity } from './identity.ts';
import { RelayError, type RelayErrorCode } from './relay-error.ts';
import type { RelayRunState } from './run-state.ts';

/** How the call relay of this computer stands. The functions below give the next state and change none. */
export type HostState = {
  /** The person wants the relay on. Sleep, a closing window and an update do not change that. */
  readonly wanted: boolean;
  /** The program holds the relay off, for sleep, a closing window or an update. */
  readonly blocked: boolean;
  /** The run of the node program, or why there is none. */
  readonly run: RelayRunState;
  /** The identity with which the last run began. */
  readonly owner?: RelayIdentity;
  /** The last run went by a VPN that forwards ports. */
  readonly via?: 'vpn' | undefined;
  /** The relay has crashed and come back since the person turned it on. */
  readonly hasRestarted: boolean;
};

export const OFF: HostState = { wanted: false, blocked: false, run: { status: 'off' }, hasRestarted: false };

const RESTART_AFTER_CRASH_MS = 10_000;

export const isUp = ({ status }: RelayRunState): boolean => status === 'starting' || status === 'running';

export const hasFailedWith = ({ run }: HostState, code: RelayErrorCode): boolean => run.error?.code === code;

export const turnedOn = (state: HostState): HostState => ({ ...state, wanted: true, hasRestarted: false });

/** The error has a code of this program or of the system. */
export const withFailure = (state: HostState, { code, message }: { code: string; message: string }): HostState => ({
  ...state,
  run: { status: 'failed', error: { code, message } },
});

/** A run has ended by itself. After a second crash the relay stays off until the person turns it on again. */
export function afterRun(state: HostState, run: RelayRunState): HostState {
  const hasCrashed = state.wanted && run.error?.code === 'ERR_RELAY_EXITED';
  if (!hasCrashed) return { ...state, run };
  if (!state.hasRestarted) return { ...state, run, hasRestarted: true };
  return withFailure({ ...state, wanted: false }, new RelayError('ERR_CRASHED_TWICE'));
}

/** The relay is being stopped. `hadRun`: a node has to end for that. Otherwise what went wrong before stays on show. */
export function whileHalting(state: HostState, hadRun: boolean): HostState {
  if (hadRun) return { ...state, run: { ...state.run, status: 'stopping' } };
  const isOver = state.run.status === 'starting' || (hasFailedWith(state, 'ERR_DAILY_LIMIT') && !state.wanted);
  return isOver ? { ...state, run: OFF.run } : state;
}

/** The node program has ended, perhaps long after it should have. */
export function afterExit(state: HostState): HostState {
  const wasAwaited = state.run.status === 'stopping' || hasFailedWith(state, 'ERR_STOP_TIMEOUT');
  return wasAwaited ? { ...state, run: OFF.run } : state;
}

/** After how many milliseconds a relay that has failed starts again by itself. Null when it does not. */
export function restartsIn(state: HostState, nowMs: number): number | null {
  if (!state.wanted) return null;
  if (hasFailedWith(state, 'ERR_RELAY_EXITED')) return RESTART_AFTER_CRASH_MS;
  return hasFailedWith(state, 'ERR_DAILY_LIMIT') ? untilTomorrow(nowMs) : null;
}

/** The pairing by which the page uses the relay, as it does with a node that the person has paired by its link. */
export function pairingOf({ run, owner }: HostState): RelayPairing | undefined {
  const { status, endpoint, pairing: id, local } = run;
  if (status !== 'running' || !endpoint || !id || !local || !owner) return undefined;
  return { v: 1, endpoint, id, secretKey: owner.pairingSecret, participant: owner.participant, local };
}
