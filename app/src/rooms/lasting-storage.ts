import { part } from '../../../lib/flow/parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { Page } from '../open/page.ts';

const lastingStorage = part('lasting storage', ({ window }: Page) =>
  // insecure origins have none
  window.navigator.storage
    ?.persist()
    .catch((error) => console.warn('The browser was not asked to keep the keys to rooms:', error)),
);

/**
 * Asks the browser to keep the keys to rooms also when its disk is full. Some browsers ask the person then, which needs a reason that they see:
 * so it waits for a room, and happens once in a window.
 */
export const askForLastingStorage = ({ page }: OpenRoom): unknown => lastingStorage.of(page);
