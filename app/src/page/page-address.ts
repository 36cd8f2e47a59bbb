import { isHexKey } from '../../../lib/check.ts';
import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { keptLink, placeOf, type WebOrigin } from '../../../lib/links/own-links.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { WaysIn } from '../joining/ways-in.ts';
import { codeInLink } from '../meeting-codes/code-in-link.ts';
import type { OpenedCode } from '../meeting-codes/join-code-sheet.tsx';
import type { RoomStage } from '../open/room-stage.ts';

export type PageAddress = {
  /** Opens what the page was opened with, or the room that was on screen before it was loaded anew. */
  openFirst(): void;
  /** Takes the room off the screen. Gives what asks for its link again, as whoever acts here by then. */
  leaveForNow(): () => void;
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
  stage: RoomStage,
  rooms: Pick<WaysIn, 'open' | 'openSaved'> &
    Pick<QuendleDesktop, 'onOpenRoom'> & {
      readonly webOrigin: WebOrigin;
      showChats(): void;
      openCode(opened: OpenedCode): void;
    },
): PageAddress {
  function take(): string | null {
    const { href, hash, pathname } = window.location;
    if (hash.length <= 1 && !codeInLink(href)) return null;
    window.history.replaceState(null, '', pathname);
    // a browser's notice leads to a room by its id alone
    return isHexKey(hash.slice(1)) ? hash.slice(1) : href;
  }

  /** By its link, or the id of one that the person has. */
  function open(room: string): void {
    const code = codeInLink(room);
    if (isHexKey(room)) rooms.openSaved(room);
    else if (code) rooms.openCode(code);
    else rooms.open(keptLink(room, rooms.webOrigin));
  }

  // an invitation that the person opens while the program runs
  window.addEventListener('hashchange', () => {
    const link = take();
    if (!link) return;
    rooms.showChats();
    open(link);
  });
  // from a notice, or from outside the program
  rooms.onOpenRoom((room) => {
    rooms.showChats();
    open(room);
  });
  // the program's own links open here, also when they are pressed in a message
  window.document.addEventListener('click', (event) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[target="_blank"]')?.href;
    if (link === undefined || placeOf(link, rooms.webOrigin) === null) return;
    event.preventDefault();
    rooms.showChats();
    open(link);
  });
  const first = take() ?? tab.get(KEY);
  stage.onLink((link) => (link === null ? tab.remove(KEY) : tab.set(KEY, link)));

  return {
    openFirst() {
      if (first) open(first);
    },
    leaveForNow() {
      const { shown } = stage;
      stage.show(null);
      return () => shown && rooms.open(shown.link, shown.title);
    },
  };
}
