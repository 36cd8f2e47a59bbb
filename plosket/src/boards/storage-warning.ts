import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { AllRows } from '../../../lib/board/store/rows.ts';

/** What the browser can do so that boards stay. */
export type StorageEnvironment = {
  readonly persist?: () => Promise<boolean>;
  readonly persisted?: () => Promise<boolean>;
  /** A page in a browser on an iPhone or iPad, and not on its home screen. */
  readonly iosTab: boolean;
  readonly installable: boolean;
  /** The page runs as a program of its own. */
  readonly isInstalled: boolean;
};

/** How the browser answered when it was asked to keep boards for good. */
export type StorageAnswer = {
  readonly asked: boolean;
  readonly persisted: boolean;
  /** The person has seen the warning. */
  readonly dismissed: boolean;
};

const LOST = 'A board kept only on this device can’t be brought back once it’s cleared.';
const AFTER_A_WHILE = `This browser may clear your boards after a period without visiting Plosket. Add Plosket to your Home Screen to reduce this risk. ${LOST}`;
const LOW_ON_SPACE = 'This browser may clear your boards if the device runs low on space. ';
const INSTALL = 'Plosket is less likely to be cleared once installed. ';

export function storageWarning(
  answer: StorageAnswer,
  { iosTab, installable }: Pick<StorageEnvironment, 'iosTab' | 'installable'>,
): string | null {
  if (answer.dismissed) return null;
  if (iosTab) return AFTER_A_WHILE;
  if (!answer.asked || answer.persisted) return null;
  return `${LOW_ON_SPACE}${installable ? INSTALL : ''}${LOST}`;
}

export function storageEnvironment(window: Window): StorageEnvironment {
  const { storage, userAgent, platform, maxTouchPoints } = window.navigator;
  const isIos = /iPhone|iPad|iPod/.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
  const isInstalled =
    ('standalone' in window.navigator && window.navigator.standalone === true) ||
    window.matchMedia('(display-mode: standalone)').matches;
  return {
    // insecure origins have none
    ...(storage && { persist: () => storage.persist(), persisted: () => storage.persisted() }),
    iosTab: isIos && !isInstalled,
    isInstalled,
    installable: 'onbeforeinstallprompt' in window,
  };
}

const ROW = 'ui:storage';

const readAnswer = async ({ device }: AllRows): Promise<StorageAnswer> => {
  const row = await device.get(ROW);
  return { asked: row?.asked === true, persisted: row?.persisted === true, dismissed: row?.dismissed === true };
};

export const readStorageAnswer = (database: PlosketDatabase): Promise<StorageAnswer> =>
  database.read(['device'], readAnswer);

const change = (database: PlosketDatabase, at: number, news: Partial<StorageAnswer>): Promise<void> =>
  database.write(['device'], async (all) => {
    const { asked, persisted, dismissed } = await readAnswer(all);
    await all.device.put({ id: ROW, at, asked, persisted, dismissed, ...news });
  });

export const dismissStorageWarning = (database: PlosketDatabase, at: number): Promise<void> =>
  change(database, at, { dismissed: true });

/**
 * Asks the browser to keep this site's data, once the person has a board here. Some browsers ask the person then, others decide by
 * themselves.
 */
export async function askForLastingStorage(
  database: PlosketDatabase,
  { persist, persisted }: Pick<StorageEnvironment, 'persist' | 'persisted'>,
  at: number,
): Promise<void> {
  let isLasting = false;
  try {
    isLasting = (await persist?.()) ?? false;
    isLasting = (await persisted?.()) ?? isLasting;
  } catch (error) {
    console.warn('boards: the browser was not asked to keep them:', error);
  }
  await change(database, at, { asked: true, persisted: isLasting });
}
