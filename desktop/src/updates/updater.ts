import type { UpdaterState } from '../../../lib/desktop-bridge.ts';

/** Keeps the program up to date, whichever way this copy of it was installed. */
export interface Updater {
  start(): boolean;
  state(): UpdaterState;
  /** Starts the restart into an update that is ready. False when there is none, or when it could not start. */
  install(): Promise<boolean>;
}

/** A copy that nobody updates: one run from its source, or built without an update origin. */
export const noUpdates: Updater = {
  start: () => false,
  state: () => ({ phase: 'disabled' }),
  install: async () => false,
};
