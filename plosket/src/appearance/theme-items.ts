/*
 * Builds one menu item for each theme preference, with the current one checked. Without a theme
 * setting the list is empty.
 */
import type { MenuItem } from '../../../lib/ui/menu.tsx';
import { THEME_PREFERENCES, type ThemePreference, type ThemeSetting } from './theme.ts';

/**
 * The Record type makes the compiler ask for a name whenever a preference is added.
 */
const NAMES: Readonly<Record<ThemePreference, string>> = { system: 'System', light: 'Light', dark: 'Dark' };

/** Menu items for the brightness of the page. */
export const themeItems = (theme: ThemeSetting | undefined): readonly MenuItem[] =>
  theme
    ? THEME_PREFERENCES.map((preference) => ({
        label: NAMES[preference],
        checked: preference === theme.preference,
        // The check mark was read when the items were built, so a menu needs a new list to show
        // this choice.
        run: () => theme.choose(preference),
      }))
    : [];
