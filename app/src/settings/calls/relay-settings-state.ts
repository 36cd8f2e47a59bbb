/*
 * Gathers what this device has stored, and what is running now, into the plain state that
 * `describeCallRelayRoute` turns into words. Stored values are read anew at each drawing, while
 * the login for the default relay and the public relays load once after mounting and draw again
 * when they arrive. Until then both count as absent, so the route may read "Direct only" at first.
 */
import { useEffect, useState } from 'preact/hooks';
import { readStunOverride } from '../../../../lib/calls/ice/stun-list.ts';
import { fetchTurnServers } from '../../../../lib/calls/ice/turn-credentials.ts';
import { loadCallRelayServer } from '../../../../lib/calls/ice/turn-settings.ts';
import { checkTimeWords } from '../../call-relay-node/check-words.ts';
import { hidesAddress } from '../../calls/connections/hidden-address.ts';
import type { PublicCallRelays } from '../../calls/public-relays/public-call-relays.ts';
import type { WindowPublicRelays } from '../../calls/public-relays/window-public-relays.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { SettingsPageProps } from '../pages.ts';
import {
  type CallRelayRoute,
  type CallRelaySettingsState,
  describeCallRelayRoute,
  hostOf,
  type OwnCallRelays,
} from './route-summary.ts';

/** How calls connect from this device, as it is chosen now. */
export function useCallRelayRoute(props: SettingsPageProps): CallRelayRoute {
  const { store, network, clock, publicRelays, stunServers } = props;
  const relays = usePublicRelays(publicRelays);
  const [defaultRelay, setDefaultRelay] = useState(false);
  useEffect(() => {
    // Only whether a login came is kept here, not the login itself.
    void fetchTurnServers(network.fetch, clock).then((login) => setDefaultRelay(login !== null));
  }, []);
  return describeCallRelayRoute({
    ...ownCallRelays(props),
    defaultRelay,
    stun: readStunOverride(store)[0],
    programStun: stunServers,
    hideIp: hidesAddress(store),
    publicRelays: { enabled: relays?.isOn === true, chosen: relays?.chosen != null },
  });
}

/**
 * Uses no hooks, unlike the two functions around it, so it may also be called under a condition.
 */
export const ownCallRelays = (props: SettingsPageProps): OwnCallRelays => ({
  paired: readPairedNode(props),
  server: readServer(props.store),
  builtIn: props.hostedRelay?.state?.status === 'running',
});

/** Null until they are loaded. */
export function usePublicRelays(load: WindowPublicRelays): PublicCallRelays | null {
  const [relays, setRelays] = useState<PublicCallRelays | null>(null);
  // `void` keeps the promise from being returned, since an effect's return value is taken for its
  // cleanup.
  useEffect(() => void load().then(setRelays), []);
  return relays;
}

export function readPairedNode({ pairedNode, clock }: SettingsPageProps): CallRelaySettingsState['paired'] {
  const { state, failedAt } = pairedNode;
  // No failure is `undefined` here, not null, because the summary compares with `undefined`.
  return { state, failed: failedAt === null ? undefined : checkTimeWords(failedAt, clock.nowMs()) };
}

function readServer(store: DeviceStore): CallRelaySettingsState['server'] {
  try {
    const server = loadCallRelayServer(store);
    // Only the first address gives the host. A saved server without any address still counts as
    // saved: its host is empty, and the row says just "Set up".
    return server ? { state: 'saved', host: hostOf(server.urls[0] ?? '') } : { state: 'none' };
  } catch {
    // Kept apart from "none", because the route then skips public and default relays. A paired
    // node or this computer's relay can still win.
    return { state: 'unreadable' };
  }
}
