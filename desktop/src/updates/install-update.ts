import type { RelayHosting } from '../call-relay/relay-hosting.ts';
import type { Updater } from './updater.ts';

export type InstallUpdateNeeds = {
  readonly call: { readonly active: boolean };
  readonly hosting: Pick<RelayHosting, 'state' | 'stop' | 'resume'>;
  readonly updates: Pick<Updater, 'install'>;
  /** Tells the person that the call relay did not stop. */
  hostingFailed(): Promise<void>;
  /** True unless the computer sleeps, or the program closes or quits: those hold the call relay off themselves. */
  stillRunning(): boolean;
  pause(milliseconds: number): Promise<unknown>;
};

/** How often to look again whether a call relay that did not stop has gone at last. */
const RELAY_GONE_CHECK_MS = 5_000;

/**
 * Restarts the program into an update that is ready. The call relay stops first, so that nothing of the old program
 * runs on, and comes back when there is no restart after all. `trusted` tells whether the page may still ask for it.
 */
export function createInstallUpdate(needs: InstallUpdateNeeds) {
  const { call, hosting, updates } = needs;
  let installing: Promise<boolean> | undefined;

  async function install(trusted: () => boolean): Promise<boolean> {
    const stopped = await hosting.stop({ block: true });
    if (!stopped) void needs.hostingFailed();
    return stopped && trusted() && !call.active && needs.stillRunning() && (await updates.install());
  }

  /** Lets a relay run again that hung for a while. It would stay off otherwise, however often the person turns it on. */
  async function letRelayRun(): Promise<void> {
    while (!installing && needs.stillRunning() && hosting.state().blocked) {
      await hosting.resume({ restart: true });
      if (hosting.state().blocked) await needs.pause(RELAY_GONE_CHECK_MS);
    }
  }

  return async (trusted: () => boolean): Promise<boolean> => {
    if (call.active) return false;
    installing ??= install(trusted).finally(() => {
      installing = undefined;
    });
    const installed = await installing;
    if (!installed) void letRelayRun();
    return installed;
  };
}
