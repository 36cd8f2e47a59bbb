import type { StorageEnvironment } from '../boards/storage-warning.ts';

/** How the boards page becomes a program of its own on this device. */
export function installAdvice({ isInstalled, iosTab }: Pick<StorageEnvironment, 'isInstalled' | 'iosTab'>): string {
  if (isInstalled) return 'Plosket is running as an installed app.';
  return iosTab
    ? 'To install Plosket, open the Share menu in Safari and choose Add to Home Screen.'
    : 'Use your browser menu to install Plosket if it offers installation.';
}
