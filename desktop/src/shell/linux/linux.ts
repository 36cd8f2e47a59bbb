import type { InstalledCopy } from '../../installed-copy.ts';
import { logFailure } from '../../log-failure.ts';
import type { System } from '../shell.ts';
import { keepAwake } from './keep-awake.ts';
import { createKeyStorage } from './key-storage.ts';
import { createLauncherBadge } from './launcher-badge.ts';
import { claimScheme } from './link-scheme.ts';
import { enterMenu, leaveMenuToPackage } from './menu-entry.ts';
import { createNotices } from './notices.ts';
import { openOutside } from './open-outside.ts';
import { chosenRegion } from './region.ts';
import { sayFailure } from './say-failure.ts';
import { watchSleep } from './sleep.ts';
import { hasXServer, openXScreen } from './x-display.ts';

export const createLinux = (installed: InstalledCopy | undefined, icon: string): System => ({
  power: (sleep, wake) => watchSleep({ sleep, wake }),
  keepAwake,
  badge: createLauncherBadge(),
  notify: createNotices(icon),
  openOutside,
  async claimScheme(scheme) {
    if (!installed) return;
    try {
      await (installed.isPackage ? leaveMenuToPackage(installed) : enterMenu(installed));
      await claimScheme(scheme);
    } catch (error) {
      logFailure('Menu', error);
    }
  },
  keys: createKeyStorage(),
  sayFailure,
  region: chosenRegion(process.env),
  screen: { isThere: () => hasXServer(process.env), open: openXScreen },
});
