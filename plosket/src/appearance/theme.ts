import { createListeners } from '../../../lib/flow/listeners.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { keptChoice } from '../../../lib/ui/kept-choice.ts';

export const THEME_PREFERENCES = ['system', 'light', 'dark'] as const;
export type ThemePreference = (typeof THEME_PREFERENCES)[number];

export type ThemeSetting = {
  readonly preference: ThemePreference;
  choose(preference: ThemePreference): void;
  /** Calls the listener after each choice, also one in another tab. Gives what ends that. */
  onChange(listener: () => void): () => void;
};

const KEY = 'plosket-theme';

/** Runs before the styles load, so that a dark page never shows bright for a moment. */
export function createTheme(root: HTMLElement, store: KeyValueStore): ThemeSetting {
  const window = root.ownerDocument.defaultView;
  const prefersDark = window?.matchMedia('(prefers-color-scheme: dark)');
  const listeners = createListeners('theme');
  const kept = keptChoice(store, KEY, THEME_PREFERENCES);
  let preference = kept.read();

  function apply(): void {
    const ofSystem = prefersDark?.matches ? 'dark' : 'light';
    const theme = preference === 'system' ? ofSystem : preference;
    root.dataset.themePreference = preference;
    root.dataset.theme = theme;
    // every colour of the styles has a light and a dark form, and the engine picks by this
    root.style.colorScheme = theme;
  }

  function take(next: ThemePreference): void {
    preference = next;
    apply();
    listeners.tell();
  }

  apply();
  prefersDark?.addEventListener('change', apply);
  window?.addEventListener('storage', ({ key }) => {
    // no key: the other tab emptied the storage
    if (key === KEY || key === null) take(kept.read());
  });

  return {
    get preference() {
      return preference;
    },
    choose(next) {
      take(next);
      kept.keep(next);
    },
    onChange: listeners.add,
  };
}
