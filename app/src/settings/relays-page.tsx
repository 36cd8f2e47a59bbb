import type { SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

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
