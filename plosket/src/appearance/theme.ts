import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';

export const THEME_PREFERENCES = ['system', 'light', 'dark'] as const;
export type ThemePreference = (typeof THEME_PREFERENCES)[number];

export type ThemeSetting = {
  readonly preference: ThemePreference;
  choose(preference: ThemePreference): void;
  /** Also told of a choice in another tab. Gives the end of that. */
  onChange(listener: () => void): () => void;
};

const KEY = 'plosket-theme';

/** Runs before the styles load, so that a dark page never shows bright for a moment. */
export function createTheme(root: HTMLElement, store: KeyValueStore): ThemeSetting {
  const window = root.ownerDocument.defaultView;
  const prefersDark = window?.matchMedia('(prefers-color-scheme: dark)');
  const listeners = new Set<() => void>();
  let preference = readPreference(store);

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
    for (const listener of listeners) listener();
  }

  apply();
  prefersDark?.addEventListener('change', apply);
  window?.addEventListener('storage', ({ key }) => {
    // no key: the other tab emptied the storage
    if (key === KEY || key === null) take(readPreference(store));
  });

  return {
    get preference() {
      return preference;
    },
    choose(next) {
      take(next);
      try {
        store.set(KEY, next);
      } catch (error) {
        console.warn('The theme could not be kept:', error);
      }
    },
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

function readPreference(store: KeyValueStore): ThemePreference {
  try {
    const kept = store.get(KEY);
    return THEME_PREFERENCES.find((each) => each === kept) ?? 'system';
  } catch {
    return 'system';
  }
}
