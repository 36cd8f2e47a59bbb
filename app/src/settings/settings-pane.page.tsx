import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../web/styles/tokens.css';
import '../../../web/styles/base.css';
import '../../../web/styles/components.css';
import '../../../web/styles/shell.css';
import '../../../web/styles/settings.css';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createAccountNetwork } from '../account/network/account-network.ts';
import { createLookupSettings } from '../account/profile/profile-settings.ts';
import { readSendDelay } from '../conversation/send/send-delay.ts';
import { notificationScope } from '../notifications/notification-levels.ts';
import { deviceInMemory, personInMemory } from '../records/records-fixture.ts';
import { createDestinations } from '../shell/destinations.tsx';
import { createTextSize } from '../shell/text-size.ts';
import { createSettings, type SettingsNeeds } from './settings-pane.tsx';

const store = deviceInMemory();
const textSize = createTextSize(document.documentElement, store);
const network = createAccountNetwork({ store, load: fetch });
/**
 * Read by people.shown at each call, so a test sets it before it opens a page. Setting it alone
 * draws nothing; that takes personChanged.
 */
let person: string | null = null;
let personChanged = () => {};
const people = {
  shown: () => ({ pubkey: person, connected: true, name: 'Ann', picture: null, network }),
  onShown(listener: () => void) {
    personChanged = listener;
  },
  current: { name: () => 'Ann', pubkey: null, records: personInMemory() },
  account: { current: null },
  otherPersonas: () => [],
  actions: {
    // The person is cleared before the listener runs, since the redraw asks people.shown again.
    signOut() {
      person = null;
      personChanged();
    },
  },
};
const showStatus = vi.fn();
const BEN = 'b'.repeat(64);
const blocked = new Set([BEN]);
let blocksChanged = () => {};
const known = {
  current: {
    blocks: {
      // A getter, so that each drawing sees the set as it is now and not as it was at the start.
      get list() {
        return Array.from(blocked, (pubkey) => ({ pubkey, blockedAt: 1 }));
      },
      async unblock(pubkey: string) {
        blocked.delete(pubkey);
        blocksChanged();
      },
    },
  },
  nameOf: () => 'Ben',
  onChange(listener: () => void) {
    blocksChanged = listener;
  },
};
const chimes = vi.fn(async () => {});

// Has to stand in the document before the next calls, which look up the shell, the rail and the
// settings element in it.
document.body.innerHTML = `
  <div id="shell" class="shell">
    <header class="rail"><nav id="railPlaces" class="rail-places"></nav></header>
    <section class="list-column"><ul id="roomList"></ul></section>
    <main class="main-pane"><section id="settings" class="settings"></section></main>
  </div>`;
const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement;
const { showDestination } = createDestinations(find('#shell'), find('#railPlaces'));
/**
 * The cast lets the test give only some of the needs, in reduced form. A page that starts to use
 * another one needs it added here.
 */
const showSettingsPage = createSettings({
  window,
  store,
  network,
  profileRelays: ['wss://profiles.example'],
  stunServers: [],
  textSize,
  showStatus,
  showDestination,
  people,
  known,
  element: find('#settings'),
  lookups: createLookupSettings(store),
  inbox: { isOn: true },
  extensionMessages: () => [],
  defaultServer: 'https://files.example',
  version: '1.2.3',
  connectedRelays: () => ['wss://relay.example'],
  rename() {},
  openNetwork() {},
  openRelays() {},
  pairedNode: { state: 'none', failedAt: null, onChange() {} },
  chime: { unlock() {}, play: chimes },
  clock: systemClock,
  publicRelays: async () => ({ isOn: false, chosen: null }),
} as unknown as SettingsNeeds);

const press = (keys: string) => userEvent.keyboard(keys);
/** What a person hears who cannot see it. */
function focused(): string {
  const at = document.activeElement as HTMLInputElement;
  // The order matters: "Back" has an aria-label, a switch or choice has its label, and a row
  // counts by its title alone, without the line that says how things stand. Only then is the whole
  // text taken.
  return at.ariaLabel ?? at.labels?.[0]?.textContent ?? at.querySelector('.row-title')?.textContent ?? at.textContent;
}
async function tabsTo(name: string): Promise<void> {
  // Looks before it presses, so nothing is pressed when the focus is there already. After 12 tabs
  // it gives up, and the next line fails with the name that was reached instead.
  for (let tabs = 0; tabs < 12 && focused() !== name; tabs++) await press('{Tab}');
  expect(focused()).toBe(name);
}

// Going to the chats closes settings left open by the test before, which may hand the focus back
// to their opener. The blur therefore comes last. The width is set again because one test makes
// the window small.
beforeEach(async () => {
  await page.viewport(1000, 700);
  showDestination('chats');
  (document.activeElement as HTMLElement).blur();
});

test('every page is reached, used and left by keyboard alone', async () => {
  await tabsTo('Settings');
  await press('{Enter}');
  expect(document.activeElement).toBe(find('#settingsTitle'));
  await tabsTo('Messages');
  await press('{Enter}');
  expect(focused()).toBe('Messages');
  await tabsTo('Tell others when their messages have arrived');
  await press(' ');
  expect(store.get('quendle.delivery-receipts')).toBe('off');
  await press('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('Time to undo what you send');
  await press('{Enter}{ArrowDown}{ArrowDown}{Enter}');
  // Polled, so that the test does not depend on the choice being written by the time the keys have
  // returned.
  await expect.poll(() => readSendDelay(store)).toBe(10);
  await press('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('Back');
  await press('{Enter}');
  // The main page is drawn anew, and show finds the row by the page that was left.
  expect(document.activeElement).toBe(find('[data-opens=messages]'));

  await tabsTo('Display');
  await press('{Enter}');
  await tabsTo('Standard');
  await press('{ArrowDown}{ArrowDown}');
  expect(focused()).toBe('Huge');
  expect(getComputedStyle(document.documentElement).fontSize).toBe('24px');
  // as the desktop menu does it
  textSize.choose('standard');
  // The page hears of the choice through textSize.listen and draws itself again. This also leaves
  // the text at its standard size for the tests that follow.
  expect(find('[value=standard]').matches(':checked')).toBe(true);
});

test('a person who comes for one page of the settings goes back by the pages above it, and the caller waits for that', async () => {
  const left = vi.fn();
  // Not awaited: the promise resolves only once the page is left, which the keys below have to
  // bring about.
  void showSettingsPage('files').then(left);
  expect(focused()).toBe('Where files go');
  // Tab enters the choices, two arrows move down to the third, and Shift+Tab goes back past the
  // title to "Back". Choosing redraws the page but does not leave it, so the caller is still
  // waiting.
  await press('{Tab}{ArrowDown}{ArrowDown}{Shift>}{Tab}{/Shift}');
  expect(left).not.toHaveBeenCalled();
  await press('{Enter}');
  expect(left).toHaveBeenCalledOnce();
  expect(find('#settingsTitle').textContent).toBe('Privacy');
  expect(document.activeElement).toBe(find('[data-opens=files]'));
  // The row shows the choice just made, since the privacy page reads the store when it is drawn.
  expect(find('#privacyFiles .row-line').textContent).toBe('Nowhere');
});

test('in a small window the settings stand alone, and "Back" leads to the place before them', async () => {
  await page.viewport(600, 700);
  await tabsTo('Settings');
  await press('{Enter}');
  expect(find('.rail').checkVisibility()).toBe(false);
  // The title has the focus after opening, and "Back" stands just before it. On the main page it
  // leads to the chats, which empties the settings and returns the focus to the button that opened
  // them.
  await press('{Shift>}{Tab}{/Shift}{Enter}');
  expect(find('#settings').children).toHaveLength(0);
  expect(document.activeElement).toBe(find('#railSettings'));
});

test('a person can look up what others see of them', async () => {
  person = 'a1'.repeat(32);
  void showSettingsPage('metadata');
  await expect.element(page.getByText('npub15xs6r…')).toBeVisible();
  await expect.element(page.getByText('relay.example')).toBeVisible();
  await expect.element(page.getByText('Kept on this device')).toBeVisible();
  // Signed out again for the tests that follow.
  person = null;
});

test('notices can be switched off, listened to, and asked for less', async () => {
  void showSettingsPage('notifications');
  await tabsTo('Notify me');
  await press(' ');
  await tabsTo('Play the sound');
  await press('{Enter}');
  // The sound can be tried although notices have just been switched off.
  expect(chimes).toHaveBeenCalledExactlyOnceWith(true);
  await tabsTo('Every message');
  await press('{ArrowDown}');
  expect(focused()).toBe('Only mentions and replies');
  // The switch is kept in the store of the device, the scope in the records of the person, so each
  // is read from its own place.
  expect(store.get('quendle.notifications.enabled')).toBe('false');
  expect(notificationScope(people.current.records, null, { kind: 'default' })).toBe('mentions');
});

test('a choice that cannot be kept is shown as it was, and the person hears of it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Only the next write fails; later ones reach the real store again. The warning is silenced
  // above because keepChoice logs the error.
  vi.spyOn(store, 'set').mockImplementationOnce(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  void showSettingsPage('privacy');
  await userEvent.click(find('#verifyAddresses'));
  expect(find('#verifyAddresses').matches(':checked')).toBe(false);
  expect(showStatus).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ kind: 'problem' }));
});

test('after signing out by keyboard, the focus is on the title, since the button is gone', async () => {
  person = 'ab'.repeat(32);
  void showSettingsPage('account');
  await tabsTo('Sign out');
  // signOut redraws while the pressed button has the focus. The button goes, the focus falls to
  // the body, and redraw moves it to the title.
  await press('{Enter}');
  expect(find('#signIn').checkVisibility()).toBe(true);
  expect(document.activeElement).toBe(find('#settingsTitle'));
});

test('a blocked person can be unblocked in the settings', async () => {
  void showSettingsPage('privacy');
  await page.getByRole('button', { name: 'Blocked people' }).click();
  await page.getByRole('button', { name: 'Unblock Ben' }).click();
  await expect.poll(() => find('#settings').textContent).toContain('You have blocked nobody.');
  expect(showStatus).toHaveBeenLastCalledWith({ kind: 'done', text: 'Ben is no longer blocked on this device.' });
  // The same rule as after signing out: the pressed button vanished with its entry.
  expect(document.activeElement).toBe(find('#settingsTitle'));
});
