import type { ActingPerson } from '../account/acting-person.ts';
import { formatClock } from '../conversation/log/message-time.ts';
import type { Page } from '../open/page.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import { openInboxRelaySettings } from '../people/inbox/inbox-relays-dialog.tsx';
import { createPeopleColumn } from '../people/people-column.tsx';
import { createThreadView } from '../people/thread/thread-view.tsx';
import { connectComposer } from '../people/write/connect-composer.ts';
import { dayOf } from '../rooms/list/room-list-model.ts';
import { byId } from './page-elements.ts';

/** A program's own servers may name many relays. */
const MOST_DEFAULTS = 3;

/** Joins what is written between people to the screen. Gives what opens the list of the account's inbox relays. */
export function connectPeople(page: Page, people: ActingPerson, inbox: PageInbox, openAccount: () => void): () => void {
  const { window, clock, relays, profileRelays, inboxRelays } = page;
  const { document } = window;
  const { account } = people;

  function openInboxRelays(): void {
    const { current } = account;
    if (!current) {
      people.actions.signIn();
      return;
    }
    const { life } = account;
    openInboxRelaySettings({
      ...{ document, clock, account: current.pubkey, life, directory: inbox.directory },
      defaults: inboxRelays.slice(0, MOST_DEFAULTS),
      sign: (list) => current.signer.signEvent(list, life.signal),
      async publish(list, named) {
        const own = relays.configuration('default').flatMap(({ url, write }) => (write ? [url] : []));
        const pool = relays.pool('profiles', [...new Set([...own, ...profileRelays, ...named])]);
        try {
          await pool.publish(list);
        } finally {
          pool.close();
        }
      },
    });
  }

  const composer = connectComposer(page, people, {
    ...{ directory: inbox.directory, isPublicRelay: inbox.isPublicRelay, records: page.largeRecords },
    isBlocked: () => false,
    inbox: () => inbox.current,
  });
  const thread = createThreadView(byId('peopleThread'), {
    ...{ clock, say: page.showStatus },
    inbox: () => inbox.current,
    composer: () => composer.current,
    mend(problem) {
      if (problem === 'off') inbox.choose(true);
      else if (problem === 'noRelays') openInboxRelays();
      else openAccount();
    },
  });
  composer.onChange(thread.draw);
  createPeopleColumn({
    ...{ list: byId('peopleList'), bar: byId('peopleBar'), inbox, openInboxRelays },
    account: () => account.remembered?.pubkey ?? null,
    signIn: people.actions.signIn,
    timeText: (seconds) => dayOf(new Date(seconds * 1000), new Date(clock.nowMs())) ?? formatClock(seconds),
    show(person) {
      byId('shell').toggleAttribute('data-person', person !== null);
      thread.show(person && { ...person, picture: null, address: null });
    },
  });
  byId('peopleThread').addEventListener('thread:back', () => {
    const back = byId('peopleBar').querySelector<HTMLElement>('.to-list');
    // a wide window shows the list beside it
    if (back?.checkVisibility()) back.click();
  });
  document.addEventListener('shell:destination', ({ detail }) => detail.destination === 'people' && inbox.look());
  return openInboxRelays;
}
