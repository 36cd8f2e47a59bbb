/*
 * Draws the privacy settings: rows that lead elsewhere and say how things stand there, then two
 * switches for public lookups. It keeps no state: what it shows is read from the props at each
 * drawing. A switch writes through change, which also draws the settings again, so a choice that
 * could not be kept falls back to what is stored.
 */
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import { networkLabel } from '../account/network/network-texts.ts';
import { hidesAddress } from '../calls/connections/hidden-address.ts';
import { whereFilesGo } from '../files/settings/file-settings-model.ts';
import { CallsPage } from './calls/load-calls-page.ts';
import type { SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

export function PrivacyPage(props: SettingsPageProps) {
  const { store, defaultServer, network, lookups, openNetwork, open, change } = props;
  const { nostr } = network;
  // Without known.current the row for blocked people is left out. An empty list still shows it,
  // with "Nobody" in place of the 0.
  const blocks = props.known.current?.blocks;

  // Loading comes first because open draws at once and moves the focus itself. Only after that can
  // #hideIp be found and take the focus over; on a page not yet loaded the search would find
  // nothing.
  async function openHideAddress(): Promise<void> {
    await CallsPage.load();
    open('calls');
    props.element.querySelector<HTMLElement>('#hideIp')?.focus();
  }

  return (
    <>
      <div class="rows">
        <SettingsRow
          id="privacyFiles"
          icon="file"
          title="Where files go"
          line={whereFilesGo(store, defaultServer)}
          opens="files"
          onClick={() => open('files')}
        />
        <SettingsRow
          id="accountNetworkOpen"
          icon="people"
          title={networkLabel(network)}
          line="Whether public relays may be used"
          onClick={openNetwork}
        />
        <SettingsRow
          id="privacyHomeServers"
          icon="relay"
          title="Yarnel connection"
          line="A home server or relay of your own, for rooms"
          onClick={() => void props.openHomeServers()}
        />
        <SettingsRow
          id="privacyMetadata"
          icon="eye"
          title="What others can see"
          line="Your keys, the relays you are connected to"
          opens="metadata"
          onClick={() => open('metadata')}
        />
        <SettingsRow
          icon="phone"
          title="Hide my IP address on calls"
          line={hidesAddress(store) ? 'On' : 'Off'}
          opens="calls"
          onClick={() => void openHideAddress()}
        />
        {blocks && (
          <SettingsRow
            icon="block"
            title="Blocked people"
            line={blocks.list.length || 'Nobody'}
            opens="blocked"
            onClick={() => open('blocked')}
          />
        )}
      </div>
      <div class="rows">
        <SwitchSetting
          id="lookupProfiles"
          label="Show public names and pictures"
          hint={whoIsAsked(props.profileRelays)}
          isOn={lookups.profiles}
          disabled={!nostr}
          choose={(on) => change(() => lookups.chooseProfiles(on))}
        />
        <SwitchSetting
          id="verifyAddresses"
          label="Check Nostr addresses"
          hint="The domain in an address learns that you asked for it."
          isOn={lookups.addresses}
          disabled={!nostr}
          choose={(on) => change(() => lookups.chooseAddresses(on))}
        />
      </div>
    </>
  );
}

/** They learn which accounts somebody looks up. */
function whoIsAsked(servers: readonly string[]): string {
  const hosts = servers.map((url) => new URL(url).host);
  // Hosts a, b, c become "a, b" and "c", joined as "a, b and c". With one host the first part is
  // empty and filtered out; with none no name is left, and so no hint.
  const names = [hosts.slice(0, -1).join(', '), ...hosts.slice(-1)].filter(Boolean).join(' and ');
  return names && `The public profile servers asked are ${names}.`;
}
