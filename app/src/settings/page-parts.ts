/*
 * Gathers the parts that the settings need and hands them to `createSettings`, which makes up the
 * `openSettings` part that other code asks for. A link to a home node and the rail's entry for a
 * running relay go through that same part to open their pages. Wrappers below narrow what the
 * settings may do, and a new name is passed on to the rooms where the person is.
 */
import { part } from '../../../lib/flow/parts.ts';
import { hostedRelay, pairedRelay } from '../call-relay-node/page-parts.ts';
import { publicCallRelays } from '../calls/page-parts.ts';
import { nostrHistory } from '../history/page-parts.ts';
import { createArrivedNodeLink } from '../home-node/arrived-link.ts';
import { homeOfWindow } from '../home-server/page-parts.ts';
import { privateGroups } from '../mls/page-parts.ts';
import { chime, systemNotices } from '../notifications/page-parts.ts';
import type { Page } from '../open/page.ts';
import { actingPerson, destinations, diagnose, openRelaySettings, openSettings } from '../open/page-parts.ts';
import { extensionMessages, knownPeople, lookupSettings, peopleInbox, peopleOnScreen } from '../people/page-parts.ts';
import { bearsOwnName } from '../records/name-in-room.ts';
import { byId } from '../shell/page-elements.ts';
import { connectNetwork } from './connect-network.ts';
import { textSize } from './host.ts';
import { createSettings } from './settings-pane.tsx';

/** The link with which the person came here to pair their node. */
export const arrivedNodeLink = part('link to a home node', (_page: Page) => createArrivedNodeLink());

/** Leads to the page for that. False for a link that pairs no home node. */
export function openNodeLink(page: Page, link: string): boolean {
  // The link is put down before the settings open, so that the page can find it there. One that
  // `put` refuses opens nothing.
  const isOne = arrivedNodeLink.of(page).put(link);
  if (isOne) void openSettings.of(page)('homeNode');
  return isOne;
}

/** While this computer carries calls of others, the rail shows it. */
export function relayInRail(page: Page): void {
  const relay = hostedRelay.of(page);
  const { setRelay } = destinations.of(page);
  // Without a hosted relay nothing is listened to. Otherwise each change sets the rail anew: with
  // an action that opens the relay's page while it is on, and with null when it is off.
  relay?.onChange(() => setRelay(relay.isOn ? () => void openSettings.of(page)('callRelay') : null));
}

export const settings = openSettings.by((page) => {
  const { stage, relays, window } = page;
  const people = actingPerson.of(page);
  const openChecks = diagnose.of(page);
  const openRelays = openRelaySettings.of(page);
  return createSettings({
    ...page,
    element: byId('settings'),
    textSize: textSize.of(page),
    people,
    lookups: lookupSettings.of(page),
    known: knownPeople.of(page),
    inbox: peopleInbox.of(page),
    openInboxRelays: peopleOnScreen.of(page).openInboxRelays,
    extensionMessages: extensionMessages.of(page),
    chime: chime.of(page),
    browserNotices: systemNotices.of(page).browser,
    // The wrapper takes no arguments, so a click event passed to it does not reach the checks.
    diagnose: () => openChecks(),
    publicRelays: publicCallRelays.of(page),
    hostedRelay: hostedRelay.of(page),
    pairedNode: pairedRelay.of(page),
    arrivedNodeLink: arrivedNodeLink.of(page),
    showDestination: destinations.of(page).showDestination,
    openRelays: () => openRelays('default'),
    // The dialog's code is asked for only when somebody opens it.
    openHomeServers: async () =>
      (await import('../home-server/connect-dialog.tsx')).openConnectDialog(window.document, homeOfWindow.of(page)),
    privateGroups: privateGroups.of(page),
    history: nostrHistory.of(page),
    defaultServer: page.fileServers[0],
    version: import.meta.env.VERSION,
    // Copied first, because `sort` changes an array in place. Sorting keeps the list steady in
    // whatever order the relays connected.
    connectedRelays: () => [...relays.connected()].sort(),
    openNetwork: connectNetwork(page),
    // The person is renamed first and `people.current` is read again afterwards, so the check for
    // each room works with what the rename left behind.
    rename(name) {
      people.current.rename(name);
      // Either place may be empty or hold a room that is not joined yet. Such a room has no
      // session to tell, and is passed over.
      for (const room of [stage.shown, stage.docked]) {
        const { session } = room?.joined ?? {};
        if (!session) continue;
        const { records, pubkey } = people.current;
        // A room for which `bearsOwnName` does not hold keeps the name that it shows.
        if (bearsOwnName(records, pubkey, session)) session.setDisplayName(name);
      }
    },
  });
});
