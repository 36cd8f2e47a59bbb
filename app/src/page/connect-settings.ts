import type { ActingPerson } from '../account/acting-person.ts';
import type { Page } from '../open/page.ts';
import { createSettings, type SettingsNeeds, type ShowSettingsPage } from '../settings/settings-pane.tsx';
import { connectNetwork } from './connect-network.ts';
import { byId } from './page-elements.ts';

/** Joins the settings to all that they are about. Gives what leads to one of their pages. */
export function connectSettings(
  page: Page,
  parts: Pick<
    SettingsNeeds,
    | 'textSize'
    | 'lookups'
    | 'known'
    | 'inbox'
    | 'openInboxRelays'
    | 'extensionMessages'
    | 'chime'
    | 'browserNotices'
    | 'diagnose'
    | 'publicRelays'
    | 'hostedRelay'
    | 'pairedNode'
    | 'arrivedNodeLink'
    | 'showDestination'
    | 'openRelays'
    | 'openHomeServers'
    | 'privateGroups'
    | 'history'
  > & { readonly people: ActingPerson },
): ShowSettingsPage {
  const { stage, fileServers } = page;
  const { people } = parts;
  return createSettings({
    ...page,
    ...parts,
    element: byId('settings'),
    defaultServer: fileServers[0],
    version: import.meta.env.VERSION,
    connectedRelays: () => [...page.relays.connected()].sort(),
    openNetwork: connectNetwork(page),
    rename(name) {
      people.current.rename(name);
      for (const room of [stage.shown, stage.docked]) room?.joined?.session.setDisplayName(name);
    },
  });
}
