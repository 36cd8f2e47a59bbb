import type { IconName } from '../../../lib/ui/icon-drawings.ts';

type SettingsPage = {
  readonly title: string;
  /** Where "Back" leads; to the main page when nothing is said. */
  readonly parent?: string;
  /** For the pages that the main page lists. Those with the same `group` stand on one ground. */
  readonly row?: { readonly group: number; readonly icon: IconName; readonly line: string };
  /** A browser has nothing to choose there. */
  readonly onlyOnDesktop?: true;
};

const pagesOf = <Id extends string>(pages: Readonly<Record<Id, SettingsPage>>) => pages;

/** All pages, in the order of the main page. A new one adds a line, and its view in `settings-pane.tsx`. */
export const SETTINGS_PAGES = pagesOf({
  main: { title: 'Settings' },
  account: { title: 'Account', row: { group: 1, icon: 'person', line: 'Signing in, personas, your name' } },
  notifications: {
    title: 'Notifications',
    row: { group: 2, icon: 'bell', line: 'When to notify you, and how' },
    onlyOnDesktop: true,
  },
  messages: { title: 'Messages', row: { group: 2, icon: 'chat', line: 'Time to undo, receipts' } },
  display: { title: 'Display', row: { group: 2, icon: 'eye', line: 'Text size' } },
  privacy: { title: 'Privacy', row: { group: 3, icon: 'shield', line: 'Where files go, account network, look-ups' } },
  calls: { title: 'Calls', row: { group: 3, icon: 'phone', line: '' } },
  relays: { title: 'Relays', row: { group: 3, icon: 'relay', line: 'The servers that carry your rooms' } },
  about: { title: 'About', row: { group: 4, icon: 'info', line: 'Version, diagnostics, licences' } },
  files: { title: 'Where files go', parent: 'privacy' },
  blocked: { title: 'Blocked people', parent: 'privacy' },
  metadata: { title: 'What others can see', parent: 'privacy' },
  callServer: { title: 'Relay server', parent: 'calls' },
  callPublic: { title: 'Public call relays', parent: 'calls' },
  callAdvanced: { title: 'Advanced', parent: 'calls' },
});

export type SettingsPageId = keyof typeof SETTINGS_PAGES;

export const parentOf = (page: SettingsPageId): SettingsPageId =>
  (SETTINGS_PAGES[page].parent as SettingsPageId | undefined) ?? 'main';
