/*
 * Gives each page one lazily made connection to its history, loading `connect-history.ts` at the
 * first call and wiring it to the person, their people, their inbox and their home server's
 * routes.
 */
import { part } from '../../../lib/flow/parts.ts';
import { homeOfWindow } from '../home-server/page-parts.ts';
import type { Page } from '../open/page.ts';
import { actingPerson } from '../open/page-parts.ts';
import { knownPeople, peopleInbox } from '../people/page-parts.ts';
import type { WindowHistory } from './connect-history.ts';

/** What was brought home from relays. Its code comes with the first look at it. */
export const nostrHistory = part('Nostr history', (page: Page) => {
  let history: Promise<WindowHistory> | null = null;
  async function open(): Promise<WindowHistory> {
    const { connectHistory } = await import('./connect-history.ts');
    return connectHistory(page, {
      people: actingPerson.of(page),
      known: knownPeople.of(page),
      inbox: peopleInbox.of(page),
      routes: homeOfWindow.of(page).routes,
    });
  }
  return () => {
    // The promise is stored before it settles, so callers that come meanwhile share it. A failure
    // clears it, and the next call tries again.
    history ??= open().catch((error) => {
      history = null;
      throw error;
    });
    return history;
  };
});
