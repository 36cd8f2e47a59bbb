/*
 * Shows one settings page at a time inside a given element and keeps the focus where a keyboard
 * user expects it. Both the rail and showSettingsPage go through the shell:destination event: come
 * draws the wanted page, and any other destination makes leave empty the element. Inside the
 * settings, open leads from page to page through show. Changes from elsewhere only call redraw,
 * which draws the same page again with the current data.
 */
import { type FunctionComponent, render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { FileSettings } from '../files/settings/file-settings.tsx';
import { keepChoice } from '../shell/keep-choice.ts';
import { AboutPage } from './about-page.tsx';
import { AccountPage } from './account-page.tsx';
import { BlockedPage } from './blocked-page.tsx';
import { CallsPage } from './calls/load-calls-page.ts';
import { DisplayPage } from './display-page.tsx';
import { laterPage } from './later-page.tsx';
import { MainPage } from './main-page.tsx';
import { MessagesPage } from './messages-page.tsx';
import { MetadataPage } from './metadata-page.tsx';
import { NotificationsPage } from './notifications-page.tsx';
import { parentOf, SETTINGS_PAGES, type SettingsPageId, type SettingsPageProps } from './pages.ts';
import { PrivacyPage } from './privacy-page.tsx';
import { RelaysPage } from './relays-page.tsx';

/**
 * open and change are missing here because createSettings supplies them itself.
 */
export type SettingsNeeds = Omit<SettingsPageProps, 'open' | 'change'>;

/**
 * The record type demands a view for each page id. Those wrapped in laterPage are imported
 * dynamically, apart from this module.
 */
const VIEWS: Readonly<Record<SettingsPageId, FunctionComponent<SettingsPageProps>>> = {
  main: MainPage,
  account: AccountPage,
  notifications: NotificationsPage,
  messages: MessagesPage,
  display: DisplayPage,
  privacy: PrivacyPage,
  calls: CallsPage,
  callRelay: laterPage(async () => (await import('./calls/hosted-relay-page.tsx')).HostedRelayPage),
  callWirrel: laterPage(async () => (await import('./calls/paired-node-page.tsx')).PairedNodePage),
  callServer: laterPage(async () => (await import('./calls/relay-server-page.tsx')).RelayServerPage),
  callPublic: laterPage(async () => (await import('./calls/public-relays-page.tsx')).PublicRelaysPage),
  callAdvanced: laterPage(async () => (await import('./calls/advanced-page.tsx')).CallAdvancedPage),
  homeNode: laterPage(async () => (await import('../home-node/pairing-page.tsx')).PairingPage),
  moreNostr: laterPage<SettingsPageProps>(async () =>
    import.meta.env.HAS_PRIVATE_GROUPS
      ? (await import('../mls/more-page.tsx')).MorePage
      : (await import('../history/history-page.tsx')).HistoryPage,
  ),
  about: AboutPage,
  files: FileSettings,
  blocked: BlockedPage,
  metadata: MetadataPage,
  relays: import.meta.env.HAS_PRIVATE_GROUPS ? RelaysPage : MainPage,
};

/** Resolves when the person has left the page again. */
export type ShowSettingsPage = (page: SettingsPageId) => Promise<void>;

/** The pages on which people choose how the program works for them. Gives what leads to one of them. */
export function createSettings(needs: SettingsNeeds): ShowSettingsPage {
  const { element, window, showStatus, showDestination } = needs;
  const { document } = window;
  // Null while the settings are closed; redraw and leave then do nothing.
  let shown: SettingsPageId | null = null;
  /** For when somebody comes here for a certain page. */
  let wanted: SettingsPageId = 'main';
  let opener: HTMLElement | null = null;
  // Resolves the promise of the latest showSettingsPage. Calling it again is harmless, as a
  // promise settles once.
  let left = () => {};

  const actions = {
    open: (page: SettingsPageId) => show(page),
    // Redraws after a failed write too, so that the control shows the stored value again.
    change(work: () => void) {
      keepChoice(work, showStatus);
      redraw();
    },
  };

  const focusTitle = () => element.querySelector<HTMLElement>('#settingsTitle')?.focus({ preventScroll: true });

  function redraw(): void {
    if (!shown) return;
    // Has to be asked before drawing, which may remove the focused element. The key makes a change
    // of page build a new Pane, while a redraw of the same page keeps its elements.
    const hadFocus = element.contains(document.activeElement);
    render(<Pane key={shown} page={shown} {...needs} {...actions} />, element);
    // what was pressed may be gone
    if (hadFocus && document.activeElement === document.body) focusTitle();
  }

  function show(page: SettingsPageId): void {
    const before = shown;
    // Going on to another page counts as leaving this one.
    left();
    shown = page;
    redraw();
    const row = rowTo(before);
    if (row) row.focus({ preventScroll: true });
    else focusTitle();
  }

  /** Whoever goes back is where they had gone on. */
  function rowTo(page: SettingsPageId | null): HTMLElement | null {
    // Ends the climb. From "files" back to "privacy" the row with data-opens="files" is found at
    // once; if the page has no such row, the parent's is tried, and in the end the title gets the
    // focus.
    if (page === null || page === 'main') return null;
    return element.querySelector<HTMLElement>(`[data-opens="${page}"]`) ?? rowTo(parentOf(page));
  }

  function come(): void {
    // Only on entering from outside, or the opener would become an element of the settings
    // themselves.
    if (!shown) opener = document.activeElement as HTMLElement | null;
    show(wanted);
    // The next press on the rail opens the main page again, not the page last asked for.
    wanted = 'main';
  }

  function leave(): void {
    if (!shown) return;
    const hadFocus = element.contains(document.activeElement);
    shown = null;
    render(null, element);
    left();
    // Somebody who pressed a button of the rail has the focus there already and keeps it.
    if (hadFocus) opener?.focus();
  }

  document.addEventListener('shell:destination', ({ detail }) =>
    detail.destination === 'settings' ? come() : leave(),
  );
  // whatever else changes them: the desktop menu, a dialog, another window
  needs.people.onShown(redraw);
  needs.network.listen(redraw);
  needs.known.onChange(redraw);
  needs.pairedNode.onChange(redraw);
  needs.hostedRelay?.onChange(redraw);
  needs.textSize.listen(redraw);
  // Browsers send this event to the other windows that share the storage, not to the one that
  // wrote.
  window.addEventListener('storage', redraw);

  return function showSettingsPage(page) {
    wanted = page;
    showDestination('settings');
    return new Promise((resolve) => {
      // Set only after showDestination, which runs show synchronously: that call resolves the
      // caller before, and would resolve this one at once.
      left = resolve;
    });
  };
}

type PaneProps = SettingsPageProps & { readonly page: SettingsPageId };

/**
 * page is taken out, and the view gets all the other props.
 */
function Pane({ page, ...props }: PaneProps) {
  const View = VIEWS[page];
  const isMain = page === 'main';
  return (
    <>
      <div class="settings-head">
        <button
          class={isMain ? 'icon-button settings-leave' : 'icon-button'}
          type="button"
          aria-label="Back"
          title="Back"
          onClick={() => (isMain ? props.showDestination('chats') : props.open(parentOf(page)))}
        >
          <Icon name="back" />
        </button>
        <h1 id="settingsTitle" tabIndex={-1}>
          {SETTINGS_PAGES[page].title}
        </h1>
      </div>
      <div class="settings-page">
        <View {...props} />
      </div>
    </>
  );
}
