/*
 * Stands in for the relay host with a fixed state, so that pages can be looked at without a relay.
 * The environment names a state and, optionally, a reason and a check, and readRelayPreview
 * accepts them only when the state is in the table. createPreviewHost then lays that entry over a
 * relay that is off. Its actions log or do nothing; the choice to start on open is the one value
 * that changes, and it lives in memory.
 */
import type { RelayHostState } from '../../../lib/desktop-bridge.ts';
import { DAILY_LIMIT_BYTES } from './daily-use.ts';
import type { RelayHosting } from './relay-hosting.ts';

/** A state of the hosted relay that developers can have the pages show, while no relay runs. */
export type RelayPreview = { readonly id: string; readonly reason: string; readonly check?: string };

type Environment = Readonly<Record<string, string | undefined>>;
type Shown = Partial<RelayHostState>;

const CHECKS = ['reachable', 'same-network', 'inbound', 'allocate', 'declined', 'credentials', 'noanswer'];
/**
 * A state, then optionally a colon and a reason of 1 to 32 small letters or hyphens. `S7` and
 * `S7:double-nat` match; `S7:` and `S7:Double` do not, and then no preview is shown.
 */
const PREVIEW = /^([^:]+)(?::([a-z-]{1,32}))?$/;

const BASE: RelayHostState = {
  available: true,
  blocked: false,
  wanted: false,
  startOnOpen: false,
  today: 0,
  dailyLimit: DAILY_LIMIT_BYTES,
  status: 'off',
};

const RUNNING: Shown = {
  wanted: true,
  status: 'running',
  control: { relays: 2 },
  counts: { allocations: 0, bytesRelayed: 0, lastAllocation: null },
  mapping: { method: 'upnp', allocationPorts: 10, requested: 10, permanent: false, restored: 0 },
};

/**
 * What is in `more` goes over the failure. S8a and S8f share a code and differ in `wanted` alone,
 * which stays false from BASE unless it is given.
 */
const failed = (code: string, more: Shown = {}): Shown => ({
  status: 'failed',
  error: { code, message: 'Preview' },
  ...more,
});

/** The states by their codes in `app/src/call-relay-node/hosted/status.ts`. */
const STATES: Readonly<Record<string, (reason: string) => Shown>> = {
  S1: () => ({ status: 'off' }),
  S13: () => ({ status: 'off', startOnOpen: true }),
  S3: () => ({ wanted: true, status: 'starting' }),
  S4: () => RUNNING,
  S5: () => ({
    ...RUNNING,
    today: 1_200_000_000,
    counts: { allocations: 3, bytesRelayed: 1_200_000_000, lastAllocation: null },
  }),
  S14: () => ({ ...RUNNING, control: { relays: 0 } }),
  S11: () => ({ wanted: true, status: 'off' }),
  S7: (reason) => ({ wanted: true, status: 'cannot-host', reason }),
  S7x: (reason) => ({ status: 'cannot-host', reason }),
  S8a: () => failed('ERR_RELAY_EXITED', { wanted: true }),
  S8b: () => failed('ERR_CRASHED_TWICE'),
  S8c: () => failed('ERR_START_FAILED'),
  S8d: () => failed('ERR_HELPER'),
  S8e: () => failed('ERR_STOP_TIMEOUT'),
  S8f: () => failed('ERR_RELAY_EXITED'),
  S8g: () => failed('ERR_PREVIEW_OTHER'),
  S8h: () => failed('ERR_IDENTITY'),
  S9: () => failed('ERR_DAILY_LIMIT', { wanted: true, today: DAILY_LIMIT_BYTES }),
  S10a: () => failed('ERR_HAND_PAIRED'),
  S10b: () => failed('ERR_NO_ACCOUNT'),
  S10c: () => failed('ERR_OTHER_ACCOUNT'),
  S10d: () => failed('ERR_NO_CONTROL_RELAYS'),
  S12: () => ({ wanted: true, status: 'stopping' }),
};

/** `S7:double-nat` shows that a second router is in the way. Null when no state is asked for, or one that does not exist. */
export function readRelayPreview(env: Environment): RelayPreview | null {
  // When nothing matches, the id is empty and the lookup below fails. The default reason serves a
  // state named alone; only S7 and S7x use it.
  const [, id = '', reason = 'carrier-grade-nat'] = PREVIEW.exec(env.QUENDLE_DESKTOP_RELAY_PREVIEW?.trim() ?? '') ?? [];
  // Asks for own keys, so a word such as `constructor` is not taken for a state.
  if (!Object.hasOwn(STATES, id)) return null;
  // An unknown check is dropped without giving up the preview.
  const check = CHECKS.find((each) => each === env.QUENDLE_DESKTOP_RELAY_PREVIEW_CHECK);
  return { id, reason, ...(check && { check }) };
}

export function createPreviewHost(preview: RelayPreview, changed: () => void): RelayHosting {
  const { id, reason, check } = preview;
  // Worked out once, so start and stop cannot move the preview to another state.
  const canned = STATES[id]?.(reason);
  let startOnOpen = canned?.startOnOpen === true;
  const log = (...words: readonly unknown[]) => console.warn(...words);
  return {
    // The order counts: the canned state covers BASE, and the current choice covers the one in the
    // canned state. Without that, S13 would show its switch as on even after it was turned off.
    state: () => ({ ...BASE, ...canned, startOnOpen, ...(check && { preview: { check } }) }),
    pairing: () => undefined,
    setContext() {},
    start: () => log('Preview: start ignored'),
    async stop() {
      log('Preview: stop ignored');
      return true;
    },
    resume: async () => true,
    reopen() {},
    async setStartOnOpen(on) {
      startOnOpen = on;
      log('Preview: start on open', on);
      // Called after the value is set, so a listener that reads the state at once gets the new
      // choice.
      changed();
      return true;
    },
    async removeKeys() {
      log('Preview: remove keys ignored');
      return false;
    },
  };
}
