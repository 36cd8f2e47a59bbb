import type { UpdaterState } from '../../../lib/desktop-bridge.ts';
import type { Next } from '../shell/shell.ts';

/** Keeps the program up to date, whichever way this copy of it was installed. */
export interface Updater {
  start(): boolean;
  state(): UpdaterState;
  /** Looks for an update now. */
  check(): void;
  /** Starts the restart into an update that is ready. False when there is none, the person stays, or it could not start. */
  install(): Promise<boolean>;
}

/** What every updater needs of the program. */
export type UpdaterNeeds = {
  notify(state: UpdaterState): void;
  log(error: unknown): void;
  /** Closes the program and starts it anew; false when the person stays. */
  relaunch(next?: Next): Promise<boolean>;
};

/** The updater of a copy that gets no updates: one that runs from its source, or was built without an update origin. */
export const noUpdates: Updater = {
  start: () => false,
  state: () => ({ phase: 'disabled' }),
  check() {},
  install: async () => false,
};
