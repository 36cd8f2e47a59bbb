import type { RelayHostState, RelayPairing } from '../../../lib/desktop-bridge.ts';

/** The call relay that this computer can run for the person's own calls, as the rest of the desktop process sees it. */
export interface RelayHosting {
  state(): RelayHostState;
  pairing(): RelayPairing | undefined;
  setContext(value: unknown): void;
  /** Turns the relay on for the person; progress follows as state. */
  start(options: { person: true }): void;
  /**
   * Without `block` the person's own Stop: the relay is no longer wanted. With it the program holds the relay off for
   * sleep, closing, quitting or an update, until `resume`. False when the relay did not stop in time. Never rejects.
   */
  stop(options?: { block: true }): Promise<boolean>;
  resume(options?: { restart: true }): Promise<boolean>;
  reopen(): void;
  /** False when the choice could not be stored. */
  setStartOnOpen(on: boolean): Promise<boolean>;
  removeKeys(): Promise<boolean>;
}

const NOTHING_TO_HOST: RelayHostState = Object.freeze({
  available: false,
  blocked: false,
  wanted: false,
  startOnOpen: false,
  today: 0,
  dailyLimit: 0,
  status: 'off',
});

/** The hosting of a build without a call relay: it has no relay to start, and none that could fail to stop. */
export const noRelayHosting: RelayHosting = {
  state: () => NOTHING_TO_HOST,
  pairing: () => undefined,
  setContext() {},
  start() {},
  stop: async () => true,
  resume: async () => true,
  reopen() {},
  setStartOnOpen: async () => false,
  removeKeys: async () => false,
};
