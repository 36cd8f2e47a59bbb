/*
 * Tests text size, theme and page shortcuts in a real browser, because they need computed styles,
 * localStorage, modal dialogs and true key presses. All tests share the root element of the page
 * and one store. Storage is emptied before each test, and the body and the inline styles are
 * removed after it. A change in another tab is played by writing to localStorage and then
 * dispatching the storage event by hand, since a browser sends that event only to other documents.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { boardShortcuts, isTextEntry, watchPageKeys } from './shortcuts.ts';
import { createTextSize } from './text-size.ts';
import { createTheme } from './theme.ts';

const root = document.documentElement;
const store = createKeyValueStore(() => localStorage);
/**
 * Stands for a browser that forbids storage, where even reading the localStorage property throws.
 */
const broken = createKeyValueStore(() => {
  throw new DOMException('The operation is insecure.', 'SecurityError');
});

beforeEach(() => localStorage.clear());
afterEach(() => {
  document.body.replaceChildren();
  root.removeAttribute('style');
});

test('the text grows from whatever size the page has', () => {
  // The expected sizes rest on a page size of 16px: huge is 16 × 1.5 = 24, and large is 16 × 1.25
  // = 20.
  createTextSize(root, store).choose('huge');
  expect(root.style.fontSize).toBe('24px');
  // The root already has 24px when the second setting starts. It must clear that before it
  // measures, or the result would be 24 × 1.5 = 36px.
  const next = createTextSize(root, store);
  expect([next.current, root.style.fontSize]).toEqual(['huge', '24px']);
  // This event applies the size once more, which must not multiply it again either.
  window.dispatchEvent(new Event('pageshow'));
  expect(root.style.fontSize).toBe('24px');
  next.choose('standard');
  expect(root.style.fontSize).toBe('');

  // A kept value that is not among the known sizes counts as standard.
  localStorage.setItem('plosket.textSize', 'giant');
  expect(createTextSize(root, store).current).toBe('standard');
});

test('the program’s text size holds until the person chooses one for boards', () => {
  // Only the program's key is set, so its size holds here, and it is still followed when it
  // changes.
  localStorage.setItem('quendle.textSize', 'large');
  const size = createTextSize(root, store);
  expect([size.current, root.style.fontSize]).toEqual(['large', '20px']);
  localStorage.setItem('quendle.textSize', 'huge');
  window.dispatchEvent(new StorageEvent('storage', { key: 'quendle.textSize' }));
  expect(root.style.fontSize).toBe('24px');
  size.choose('standard');
  // The program's key still says huge, but the person's own choice now wins, even though that
  // choice is standard.
  window.dispatchEvent(new StorageEvent('storage', { key: 'quendle.textSize' }));
  expect([size.current, root.style.fontSize]).toEqual(['standard', '']);
});

test('the page is light or dark as the person chose, in all tabs', () => {
  // The test browser may prefer either, so the expected value is asked from it.
  const ofSystem = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const theme = createTheme(root, store);
  const applied = () => [root.dataset.themePreference, root.dataset.theme, getComputedStyle(root).colorScheme];
  expect(applied()).toEqual(['system', ofSystem, ofSystem]);
  theme.choose('dark');
  expect(applied()).toEqual(['dark', 'dark', 'dark']);
  expect(createTheme(root, store).preference).toBe('dark');

  // what an engine does in every other tab
  const changed = vi.fn();
  const forget = theme.onChange(changed);
  localStorage.setItem('plosket-theme', 'light');
  window.dispatchEvent(new StorageEvent('storage', { key: 'plosket-theme' }));
  expect(applied()).toEqual(['light', 'light', 'light']);
  expect([theme.preference, changed.mock.calls.length]).toEqual(['light', 1]);
  localStorage.clear();
  // A null key is what a browser sends when the whole storage was cleared.
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  expect(theme.preference).toBe('system');

  // The two calls come from the two storage events; the choice after this line must add none.
  forget();
  theme.choose('dark');
  expect(changed).toHaveBeenCalledTimes(2);
});

// The bootstrap script and createTheme must agree on these: two explicit choices, an unknown
// value, and nothing kept at all.
test.each(['dark', 'light', 'sepia', null])(
  'before the styles load, the page has the same theme as later: %s',
  async (kept) => {
    if (kept) localStorage.setItem('plosket-theme', kept);
    const applied = () => [root.dataset.themePreference, root.dataset.theme, root.style.colorScheme];
    createTheme(root, store);
    // What createTheme sets serves as the expected result. The attributes are then removed, so
    // that only the script can bring them back.
    const later = applied();
    for (const name of ['data-theme', 'data-theme-preference', 'style']) root.removeAttribute(name);
    const script = document.createElement('script');
    script.src = new URL('../../../web/public/theme-bootstrap.js', import.meta.url).href;
    // The promise is made before the script is appended, so the load event cannot be missed.
    const loaded = new Promise((resolve) => script.addEventListener('load', resolve));
    document.body.append(script);
    await loaded;
    expect(applied()).toEqual(later);
  },
);

test('without storage a choice holds until the page is loaded again', () => {
  // The mock keeps the console quiet and counts: the two choices must give one warning each.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  createTextSize(root, broken).choose('large');
  createTheme(root, broken).choose('dark');
  expect([root.style.fontSize, root.dataset.theme, warn.mock.calls.length]).toEqual(['20px', 'dark', 2]);
});

test('two shortcuts work everywhere but over a dialog', async () => {
  const actions = { openShortcuts: vi.fn(), cycleRegion: vi.fn() };
  const stop = watchPageKeys(document, actions);
  // Control and the Meta key both count as the command key. Shift turns the direction of F6
  // around.
  await userEvent.keyboard('{Control>}/{/Control}{Meta>}{F6}{/Meta}{Control>}{Shift>}{F6}{/Shift}{/Control}');
  // Neither a slash alone nor one with Control and Alt may open the list. Alt is ruled out even
  // when Control is held.
  await userEvent.keyboard('/{Control>}{Alt>}/{/Alt}{/Control}');
  expect(actions.openShortcuts).toHaveBeenCalledTimes(1);
  // The argument is whether to go backwards.
  expect(actions.cycleRegion.mock.calls).toEqual([[false], [true]]);

  // showModal is needed here, since a dialog that is merely open does not match :modal and would
  // not hold the keys back.
  document.body.appendChild(document.createElement('dialog')).showModal();
  await userEvent.keyboard('{Control>}/{/Control}');
  stop();
  // The dialog is removed before the last key press, so the only reason left for silence is that
  // stop took the listener away.
  document.body.replaceChildren();
  await userEvent.keyboard('{Control>}/{/Control}');
  expect(actions.openShortcuts).toHaveBeenCalledTimes(1);
});

test('shortcuts are written as the keyboard names its keys, and letters in text are letters', () => {
  const search = (platform: string) => boardShortcuts(platform).find(({ meaning }) => meaning.startsWith('Undo'))?.keys;
  // Both places in the undo row must get the name of the key, not just the first.
  expect([search('MacIntel'), search('Linux x86_64')]).toEqual(['Cmd+Z / Shift+Cmd+Z', 'Ctrl+Z / Shift+Ctrl+Z']);

  // The b element inherits being editable from its paragraph, and a select counts because letters
  // pick its options. The i element stands in a plain button, where letters are still shortcuts.
  document.body.innerHTML = '<p contenteditable><b>a</b></p><label><select></select></label><button><i>b</i></button>';
  const isText = (selector: string) => isTextEntry(document.querySelector(selector) as HTMLElement);
  expect([isText('b'), isText('select'), isText('i')]).toEqual([true, true, false]);
});
