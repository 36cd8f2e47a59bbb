import { cycleRegion } from './regions.ts';
import { watchPageKeys } from './shortcuts.ts';

/** Loaded with the first board, or when somebody asks before that. */
export const showShortcuts = async (document: Document): Promise<void> =>
  (await import('./shortcuts-dialog.tsx')).openBoardShortcuts(document);

export const connectPageKeys = (document: Document): (() => void) =>
  watchPageKeys(document, {
    openShortcuts: () => void showShortcuts(document),
    cycleRegion: (backwards) => cycleRegion(document, backwards),
  });
