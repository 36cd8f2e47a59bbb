import { openLicences } from './licences-sheet.tsx';
import { SettingsRow } from './setting-rows.tsx';
import type { SettingsPageProps } from './settings-pane.tsx';

export const AboutPage = ({ window, version }: SettingsPageProps) => (
  <div class="rows">
    <div class="setting">
      <h2>Quendle</h2>
      <span>{version}</span>
    </div>
    <SettingsRow
      id="licencesOpen"
      icon="file"
      title="Licences"
      line="Of Quendle, and of what it is made of"
      onClick={() => openLicences(window)}
    />
  </div>
);
