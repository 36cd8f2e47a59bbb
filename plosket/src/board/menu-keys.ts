import type { MenuKeys } from '../../../lib/board/frame.ts';
import { showShortcuts } from '../appearance/page-keys.ts';
import { SEARCH_EVENT } from './search-event.ts';

/** What a page of boards does for the program in whose frame it stands. */
export const menuKeys = (document: Document): MenuKeys => ({
  search() {
    document.defaultView?.focus();
    return !document.dispatchEvent(new Event(SEARCH_EVENT, { cancelable: true }));
  },
  showShortcuts() {
    document.defaultView?.focus();
    void showShortcuts(document);
  },
});
