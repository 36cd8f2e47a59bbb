import { cycleRegion } from './regions.ts';
import { watchPageKeys } from './shortcuts.ts';

/** Opens the list of shortcuts. It is loaded with the first board, or when the person asks before that. */
export const showShortcuts = async (document: Document): Promise<void> =>
  (await import('./shortcuts-dialog.tsx')).openBoardShortcuts(document);

export const connectPageKeys = (document: Document): (() => void) =>
  watchPageKeys(document, {
    openShortcuts: () => void showShortcuts(document),
    cycleRegion: (backwards) => cycleRegion(document, backwards),
  });
