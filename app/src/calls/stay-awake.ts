import type { Life } from '../../../lib/flow/life.ts';

/** Keeps the computer from falling asleep by itself until the life ends, also where the desktop process has no way to. */
export function stayAwake(life: Life, { document, navigator }: Pick<Window, 'document' | 'navigator'>): void {
  /** The engine lets go of it whenever the window is hidden, and gives none before it is seen again. */
  async function hold(): Promise<void> {
    if (document.visibilityState !== 'visible') return;
    const lock = await navigator.wakeLock?.request('screen').catch(() => null); // the battery is low
    if (lock) life.onClose(() => lock.release());
  }
  document.addEventListener('visibilitychange', hold, { signal: life.signal });
  void hold();
}
