import { isHexKey } from '../../../lib/check.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { WaysIn } from '../joining/ways-in.ts';

export type PageAddress = {
  /** The link with which the page was opened, or of the room that was on screen before it was loaded anew. */
  readonly link: string | null;
  /** Remembers the room on screen for the next load of this window. */
  keep(link: string | null): void;
};

const KEY = 'quendle.open-room.v1';

/**
 * Whoever has a room's link can read the room, and the engine writes down every address: so the desktop tells the page of
 * links without one. In a browser a link leaves the address at once. What must survive a reload lies sealed in the window's
 * own storage.
 */
export function takePageAddress(
  window: Window,
  tab: KeyValueStore,
  rooms: Pick<WaysIn, 'open' | 'openSaved'>,
): PageAddress {
  function take(): string | null {
    const { href, hash, pathname } = window.location;
    if (hash.length <= 1) return null;
    window.history.replaceState(null, '', pathname);
    return href;
  }

  // an invitation that the person opens while the program runs
  window.addEventListener('hashchange', () => {
    const link = take();
    if (link) rooms.open(link);
  });
  // from a notice, or from outside the program
  window.quendleDesktop?.onOpenRoom((room) => (isHexKey(room) ? rooms.openSaved(room) : rooms.open(room)));
  return {
    link: take() ?? tab.get(KEY),
    keep: (link) => (link === null ? tab.remove(KEY) : tab.set(KEY, link)),
  };
}
