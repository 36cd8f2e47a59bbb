import { SettingsRow } from './setting-rows.tsx';
import type { SettingsPageProps } from './settings-pane.tsx';

export const RelaysPage = ({ openRelays }: SettingsPageProps) => (
  <div class="rows">
    <SettingsRow
      icon="relay"
      title="Nostr relays"
      line="Add and remove them, and see how each does"
      onClick={openRelays}
    />
  </div>
);
