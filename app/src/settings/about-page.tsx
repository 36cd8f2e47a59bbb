import { openShortcuts } from '../shell/shortcuts-sheet.tsx';
import { openLicences } from './licences-sheet.tsx';
import type { SettingsPageProps } from './pages.ts';
import { SettingsRow } from './setting-rows.tsx';

export const AboutPage = ({ window, version, diagnose }: SettingsPageProps) => (
  <div class="rows">
    <div class="setting">
      <h2>Quendle</h2>
      <span>{version}</span>
    </div>
    <SettingsRow
      id="diagnosticsOpen"
      icon="warn"
      title="Diagnostics"
      line="When something does not work"
      onClick={() => diagnose()}
    />
    <SettingsRow
      id="shortcutsOpen"
      icon="info"
      title="Keyboard shortcuts"
      line="What can be done without a mouse"
      onClick={() => openShortcuts(window)}
    />
    <SettingsRow
      id="licencesOpen"
      icon="file"
      title="Licences"
      line="Of Quendle, and of what it is made of"
      onClick={() => openLicences(window)}
    />
  </div>
);
