import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import type { LookupSettings } from '../account/profile/profile-settings.ts';
import type { HostedRelay } from '../call-relay-node/hosted/hosted-relay.ts';
import type { PairedNode } from '../call-relay-node/paired/paired-node.ts';
import type { WindowPublicRelays } from '../calls/public-relays/window-public-relays.ts';
import type { WindowHistory } from '../history/connect-history.ts';
import type { ArrivedNodeLink } from '../home-node/arrived-link.ts';
import type { PrivateGroups } from '../mls/connect-groups.ts';
import type { BrowserNotices } from '../notifications/browser-notices.ts';
import type { Chime } from '../notifications/chime.ts';
import type { Page } from '../open/page.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import type { KnownPeople } from '../people/known-people.ts';
import type { ExtensionMessages } from '../people/messages-dialog/extension-messages.ts';
import type { ShowShellDestination } from '../shell/destinations.tsx';

type SettingsPage = {
  readonly title: string;
  /** The page to which "Back" leads. Absent for the main page. */
  readonly parent?: string;
  /** The row of a page on the main page. Those with the same `group` stand on one ground. */
  readonly row?: { readonly group: number; readonly icon: IconName; readonly line: string };
};

const pagesOf = <Id extends string>(pages: Readonly<Record<Id, SettingsPage>>) => pages;

/** All pages, in the order of the main page. A new one adds a line, and its view in `settings-pane.tsx`. */
export const SETTINGS_PAGES = pagesOf({
  main: { title: 'Settings' },
  account: { title: 'Account', row: { group: 1, icon: 'person', line: 'Signing in, personas, your name' } },
  notifications: { title: 'Notifications', row: { group: 2, icon: 'bell', line: 'When to notify you, and how' } },
  messages: { title: 'Messages', row: { group: 2, icon: 'chat', line: 'Time to undo, receipts' } },
  display: { title: 'Display', row: { group: 2, icon: 'eye', line: 'Text size' } },
  privacy: { title: 'Privacy', row: { group: 3, icon: 'shield', line: 'Where files go, account network, look-ups' } },
  calls: { title: 'Calls', row: { group: 3, icon: 'phone', line: '' } },
  about: { title: 'About', row: { group: 4, icon: 'info', line: 'Version, diagnostics, licences' } },
  moreNostr: { title: 'More for your Nostr account', parent: 'account' },
  files: { title: 'Where files go', parent: 'privacy' },
  blocked: { title: 'Blocked people', parent: 'privacy' },
  metadata: { title: 'What others can see', parent: 'privacy' },
  callRelay: { title: 'Call relay on this computer', parent: 'calls' },
  callWirrel: { title: 'Your Wirrel node', parent: 'calls' },
  callServer: { title: 'Relay server', parent: 'calls' },
  callPublic: { title: 'Public call relays', parent: 'calls' },
  callAdvanced: { title: 'Advanced', parent: 'calls' },
  homeNode: { title: 'Your Quendle node', parent: 'calls' },
  relays: { title: 'Relays' },
});

export type SettingsPageId = keyof typeof SETTINGS_PAGES;

export const parentOf = (page: SettingsPageId): SettingsPageId =>
  (SETTINGS_PAGES[page].parent as SettingsPageId | undefined) ?? 'main';

/** What each page gets. */
export type SettingsPageProps = Pick<
  Page,
  'window' | 'clock' | 'store' | 'network' | 'profileRelays' | 'stunServers' | 'dialogs' | 'showStatus'
> & {
  /** `settings` of the page's own markup. */
  readonly element: HTMLElement;
  readonly people: Omit<ActingPerson, 'onChange'>;
  /** Gives the person another name, also in the rooms where they are now. */
  rename(name: string): void;
  readonly textSize: TextSizeSetting;
  readonly lookups: LookupSettings;
  readonly known: KnownPeople;
  readonly inbox: PageInbox;
  openInboxRelays(): void;
  extensionMessages(): readonly ExtensionMessages[];
  readonly chime: Chime;
  /** Null in the desktop program, which needs no leave for them. */
  readonly browserNotices: BrowserNotices | null;
  /** Opens the checks of what may not work. */
  diagnose(): void;
  readonly publicRelays: WindowPublicRelays;
  /** Null in a browser. */
  readonly hostedRelay: HostedRelay | null;
  readonly pairedNode: PairedNode;
  readonly arrivedNodeLink: ArrivedNodeLink;
  /** The program's own file server. */
  readonly defaultServer: string | undefined;
  readonly version: string;
  /** The relays to which this window is connected now. */
  connectedRelays(): readonly string[];
  openNetwork(): void;
  openRelays(): void;
  openHomeServers(): unknown;
  /** Null in builds without private groups. */
  readonly privateGroups: PrivateGroups | null;
  /** What was brought home from relays. Its code comes with the first look at it. */
  history(): Promise<WindowHistory>;
  readonly showDestination: ShowShellDestination;
  open(page: SettingsPageId): void;
  /** Changes a setting, which counts at once. */
  change(work: () => void): void;
};
