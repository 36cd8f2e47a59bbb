import type { InstalledCopy } from '../installed-copy.ts';
import { createLinux } from './linux/linux.ts';
import { createMacos } from './macos/macos.ts';
import type { System } from './shell.ts';
import { createWindows } from './windows/windows.ts';

export function createSystem(platform: string, installed: InstalledCopy | undefined, icon: string): System {
  if (platform === 'win32') return createWindows(installed);
  if (platform === 'darwin') return createMacos();
  return createLinux(installed, icon);
}
