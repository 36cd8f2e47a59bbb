import { part } from '../../../lib/flow/parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { Page } from '../open/page.ts';

const ASKED_AT = 'quendle.lasting-storage.v1';
/** Some browsers forget what the person answered, and would put the question to them on each visit. */
const ASK_AGAIN_MS = 30 * 24 * 60 * 60 * 1000;

type Needs = Pick<Page, 'window' | 'store' | 'clock'>;

export async function keepStorage({ window, store, clock }: Needs): Promise<void> {
  const { storage } = window.navigator;
  const now = clock.nowMs();
  // insecure origins have none
  if (!storage || now - Number(store.get(ASKED_AT)) < ASK_AGAIN_MS || (await storage.persisted())) return;
  store.set(ASKED_AT, String(now));
  await storage.persist();
}

const lastingStorage = part('lasting storage', (page: Page) =>
  keepStorage(page).catch((error) => console.warn('The browser was not asked to keep the keys to rooms:', error)),
);

/**
 * Asks the browser to keep the keys to rooms also when its disk is full. Some browsers ask the person then, which needs a reason that they see:
 * so it waits for a room.
 */
export const askForLastingStorage = ({ page }: OpenRoom): unknown => lastingStorage.of(page);
