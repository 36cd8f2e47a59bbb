import { isAdmin2Build } from '../../../lib/mls/build-profile.ts';
import type { SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

/** Only in builds with private groups: the others have nothing here but the relays. */
export const RelaysPage = ({ openRelays, privateGroups }: SettingsPageProps) => (
  <div class="rows">
    <SettingsRow
      id="settingsRelays"
      icon="relay"
      title="Nostr relays"
      line="The servers that carry your rooms"
      onClick={openRelays}
    />
    <SettingsRow
      id="mlsWitnessSettingsOpen"
      icon="shield"
      title={isAdmin2Build() ? 'Private groups · device and restore protection' : 'MLS restore protection (preview)'}
      line="Keys that nobody can copy or turn back"
      onClick={() => void privateGroups?.openKeys()}
    />
    {isAdmin2Build() && (
      <SettingsRow
        id="mlsRoomDevelopmentOpen"
        icon="people"
        title="Private groups"
        line="Groups whose own keys settle who is in"
        onClick={() => void privateGroups?.open()}
      />
    )}
  </div>
);
