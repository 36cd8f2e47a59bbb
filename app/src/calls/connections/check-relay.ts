/*
 * Finds out whether media could get through where there is no direct way, by running a test over
 * one relay. That relay is the person's own from the device store, or else one whose login is
 * fetched. Each outcome becomes one check result: a success, or a problem with a code of its own
 * and the hint where to set up a relay.
 */
import { relayServerIceServers } from '../../../../lib/calls/ice/ice-servers.ts';
import { runRelayCheck } from '../../../../lib/calls/ice/relay-check.ts';
import { fetchTurnServers } from '../../../../lib/calls/ice/turn-credentials.ts';
import { loadCallRelayServer } from '../../../../lib/calls/ice/turn-settings.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { type CheckResult, checkResult } from '../../diagnostics/check-result.ts';
import type { DeviceStore } from '../../records/stores.ts';

export type CheckRelayNeeds = { readonly store: DeviceStore; readonly clock: Clock; readonly load: typeof fetch };

const SET_UP = 'Open Settings › Calls to set up a relay, or to test the one that you have.';

/** Whether calls connect from here also where there is no direct way. */
export async function checkCallRelay(
  { store, clock, load }: CheckRelayNeeds,
  signal: AbortSignal,
): Promise<CheckResult> {
  const problem = (code: string, happened: string) => checkResult('device', 'problem', code, happened, SET_UP);
  try {
    // A stored relay that fails is reported as such, since the fetch happens only when the store
    // names none.
    const login = loadCallRelayServer(store) ?? (await fetchTurnServers(load, clock));
    if (!login) return problem('CALL_RELAY_MISSING', 'No relay is set up, so calls may not connect on some networks.');
    const { allocated, path } = await runRelayCheck(relayServerIceServers(login), clock, signal);
    if (path) return checkResult('device', 'ok', 'CALL_RELAY_READY', 'Works', '');
    return allocated
      ? problem('CALL_RELAY_SILENT', 'Your call relay passes nothing on.')
      : problem('CALL_RELAY_REFUSED', 'Your call relay does not answer, or does not let this device in.');
  } catch (error) {
    // Whatever throws above, from loading the settings to the test itself, ends here as a result.
    return problem('CALL_RELAY_UNREADABLE', messageOf(error));
  }
}
