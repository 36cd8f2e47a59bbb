import { checksOnThreads } from '../../../lib/nostr/checks-ahead.ts';
import { type AccountNetwork, createAccountNetwork, NETWORK_RECORD } from '../account/network/account-network.ts';
import { createPerson, type Person } from '../account/person.ts';
import { createAccountProfile } from '../account/profile/account-profile.ts';
import { createLookupSettings } from '../account/profile/profile-settings.ts';
import { createSignerApproval } from '../account/signer-approval.ts';
import { RelayConnections } from '../relays/relay-connections.ts';
import { connectNetwork } from './connect-network.ts';
import { connectRelaySettings } from './connect-relay-settings.ts';
import { byId } from './page-elements.ts';
import type { PageWorld } from './page-world.ts';

export type ConnectedPerson = {
  readonly person: Person;
  /** What the person allows to be reached. */
  readonly network: AccountNetwork;
  readonly relays: RelayConnections;
};

/** The person at this window, and how they reach others. */
export function connectPerson(world: PageWorld): ConnectedPerson {
  const { storage, store, tab, lock, clock, window, stage, dialogs, showStatus, defaultRelays, profileRelays } = world;
  const openSocket = (url: string) => new WebSocket(url);
  const isVisible = () => window.document.visibilityState === 'visible';
  const network = createAccountNetwork({ store, load: (...request) => window.fetch(...request) });
  const relays = new RelayConnections(store, defaultRelays, {
    openSocket,
    clock,
    random: Math.random,
    isVisible,
    network,
    checksAhead: checksOnThreads(clock),
  });
  const lookups = createLookupSettings(store);
  const menu = byId('accountHome');

  const person = createPerson({
    storage,
    tab,
    lock,
    clock,
    window,
    menu,
    personasDialog: byId('personasDialog'),
    roomAtDoor: () => (stage.shown?.joined ? null : (stage.shown?.access?.roomId ?? null)),
    async leaveRoom() {
      const at = stage.shown?.phase.at;
      if (at === 'joining' || at === 'joined') world.leave();
      await stage.settled();
    },
    relayUrls: defaultRelays,
    openSocket,
    random: Math.random,
    showStatus,
    approval: createSignerApproval({ dialogs, window }),
    openRelays: () => openRelays(),
    network,
    openNetwork: () => openNetwork(),
    followProfile(recordsOf, onChange) {
      const profile = createAccountProfile({
        recordsOf,
        clock,
        lookups,
        onChange,
        load: network.fetch,
        isAllowed: () => network.nostr,
        openPool: () => relays.pool('account-profile', profileRelays),
      });
      window.addEventListener('online', profile.askAgain);
      lookups.listen(profile.startAnew);
      return profile;
    },
  });
  const openNetwork = connectNetwork({
    network,
    lookups,
    stage,
    say: showStatus,
    dialog: byId('accountNetworkDialog'),
    opener: () => menu.querySelector('.account-button'),
  });
  const openRelays = connectRelaySettings({
    relays,
    clock,
    stage,
    dialogs,
    account: person.account,
    dialog: byId('relaySettings'),
  });

  window.addEventListener('online', () => relays.reconnect());
  window.addEventListener('storage', ({ key }) => key === NETWORK_RECORD && network.refresh());
  // what happened to the connections while nobody looked
  window.document.addEventListener('visibilitychange', () => isVisible() && void relays.probeAll());
  window.addEventListener('pageshow', ({ persisted }) => persisted && void relays.probeAll());
  return { person, network, relays };
}
