/*
 * Builds the relay host from its real parts and starts nothing by itself. Keys and settings share
 * one folder in the profile, and one clock serves the daily use, the network probe and the host,
 * so that they all measure the same time.
 */
import { join } from 'node:path';
import { systemClock } from '../../../lib/flow/clock.ts';
import type { KeyStorage } from '../shell/shell.ts';
import { createDailyUse } from './daily-use.ts';
import { createRelayIdentity } from './identity.ts';
import { defaultRouteAddress } from './local-address.ts';
import { classifyNetwork, probeNatPmp } from './network-kind.ts';
import type { NodeProgram } from './node-program.ts';
import { createRelayHost } from './relay-host.ts';
import type { RelayHosting } from './relay-hosting.ts';
import { createRelaySettings } from './settings.ts';
import { startRelayRun } from './supervisor.ts';

type HostingParts = {
  readonly profile: string;
  readonly keys: KeyStorage;
  readonly program: NodeProgram;
  changed(): void;
};

/** The call relay of this computer, with all that it needs of it. */
export function startHosting({ profile, keys, program, changed }: HostingParts): RelayHosting {
  const folder = join(profile, 'call-relay');
  const clock = systemClock;
  return createRelayHost({
    identity: createRelayIdentity({ folder, keys }),
    use: createDailyUse({ settings: createRelaySettings(join(folder, 'settings.json')), clock }),
    program,
    localAddress: defaultRouteAddress,
    // The probe needs the computer's own address as well as the gateway, so this closure passes on
    // the address that is being classified.
    classify: (address) => classifyNetwork(address, (gateway) => probeNatPmp(gateway, address, clock)),
    startRun: startRelayRun,
    clock,
    changed,
  });
}
