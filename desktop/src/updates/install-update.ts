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
 * runs on, and comes back when there is no restart after all.
 */
export function createInstallUpdate(needs: InstallUpdateNeeds) {
  const { call, hosting, updates } = needs;
  let installing: Promise<boolean> | undefined;

  /** `mayGo` is asked once the relay has stopped, which takes a moment. */
  async function install(mayGo: () => boolean): Promise<boolean> {
    const stopped = await hosting.stop({ block: true });
    if (!stopped) void needs.hostingFailed();
    return stopped && mayGo() && (await updates.install());
  }

  /** Lets a relay run again that hung for a while. It would stay off otherwise, however often the person turns it on. */
  async function letRelayRun(): Promise<void> {
    while (!installing && needs.stillRunning() && hosting.state().blocked) {
      await hosting.resume({ restart: true });
      if (hosting.state().blocked) await needs.pause(RELAY_GONE_CHECK_MS);
    }
  }

  async function restart(mayGo: () => boolean): Promise<boolean> {
    installing ??= install(mayGo).finally(() => {
      installing = undefined;
    });
    const installed = await installing;
    if (!installed) void letRelayRun();
    return installed;
  }

  return {
    /** `trusted` tells whether the page may still ask for it. */
    async fromPage(trusted: () => boolean): Promise<boolean> {
      return !call.active && restart(() => trusted() && !call.active && needs.stillRunning());
    },
    /** The person has given the page up. Its call ends with it, and so do questions that it cannot show. */
    fromHangingPage: () => restart(() => true),
  };
}
