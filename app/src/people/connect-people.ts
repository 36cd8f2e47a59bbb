import { createLife } from '../../../lib/flow/life.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import type { LookupSettings } from '../account/profile/profile-settings.ts';
import { ownsNode } from '../home-node/own-pairing.ts';
import type { Page } from '../open/page.ts';
import type { PeoplePictures } from '../pictures/people-pictures.ts';
import { byId } from '../shell/page-elements.ts';
import { findRelay } from '../signer-contacts/find-relay.ts';
import type { PageInbox } from './inbox/connect-inbox.ts';
import { openInboxRelaySettings } from './inbox/inbox-relays-dialog.tsx';
import type { InboxStatus } from './inbox/inbox-status.ts';
import type { KnownPeople } from './known-people.ts';
import { createChosenPerson } from './pane/chosen-person.tsx';
import type { PeopleOffers, PeoplePaneHost } from './pane/host.ts';
import { createPeoplePane } from './pane/people-pane.tsx';
import { canSeal, createMessagingRules } from './rules.ts';
import { createPeopleSearch } from './search/people-search.ts';
import { createThreadView } from './thread/thread-view.tsx';
import { connectComposer } from './write/connect-composer.ts';

export type PeopleParts = {
  readonly people: ActingPerson;
  readonly lookups: LookupSettings;
  readonly pictures: PeoplePictures;
  readonly offers: PeopleOffers;
  readonly known: KnownPeople;
  readonly inbox: PageInbox;
  openAccount(): void;
  setUnread(count: number): void;
};

/** A program's own servers may name many relays. */
const MOST_DEFAULTS = 3;

export type PeopleOnScreen = {
  /** The list of the account's inbox relays. */
  openInboxRelays(): void;
  /** What was written with somebody. */
  showPerson(pubkey: string): void;
  /** Something was written to people and not sent, and would end with the page. */
  mayLoseDrafts(): boolean;
};

/** Joins what is known of people, and written between them, to the screen. */
export function connectPeople(page: Page, parts: PeopleParts): PeopleOnScreen {
  const { window, clock, network, relays, profileRelays, inboxRelays } = page;
  const { people, lookups, pictures, offers, known, inbox, openAccount, setUnread } = parts;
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
      document,
      clock,
      account: current.pubkey,
      life,
      directory: inbox.directory,
      defaults: inboxRelays.slice(0, MOST_DEFAULTS),
      signer: {
        pubkey: current.pubkey,
        signEvent: (list) => current.signer.signEvent(list, life.signal),
      },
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

  function mendInbox({ code }: Pick<InboxStatus, 'code'>): void {
    if (code === 'off') inbox.choose(true);
    else if (code === 'noRelays') openInboxRelays();
    else if (code === 'networkOff') openAccount();
    else inbox.current?.refresh();
  }

  const composer = connectComposer(page, people, {
    directory: inbox.directory,
    isPublicRelay: inbox.isPublicRelay,
    records: page.largeRecords,
    isBlocked: known.isBlocked,
    inbox: () => inbox.current,
  });
  const thread = createThreadView(byId('peopleThread'), {
    clock,
    say: page.showStatus,
    inbox: () => inbox.current,
    composer: () => composer.current,
    mend: (code) => mendInbox({ code }),
  });
  composer.onChange(thread.draw);
  const person = createChosenPerson({
    bar: byId('peopleBar'),
    clock,
    known,
    offers,
    pictures,
    rules: createMessagingRules({ account, network, known, ownsNode: () => ownsNode(people.current) }),
    write: (pubkey, text) => composer.current?.send(pubkey, text),
    show(person) {
      byId('shell').toggleAttribute('data-person', person !== null);
      thread.show(person);
    },
    say: page.showStatus,
    leave: (...said) => pane.leave(...said),
  });
  const pane = createPeoplePane({
    list: byId('peopleList'),
    clock,
    known,
    inbox,
    offers,
    pictures,
    person,
    mendInbox,
    search: createPeopleSearch(page, { lookups, known, inbox }),
    publicProfiles: {
      get mayUse() {
        return network.nostr;
      },
      turnOn: () => lookups.chooseProfiles(true),
    },
    signIn: people.actions.signIn,
  });
  const obrin: Partial<PeoplePaneHost> = {
    async linkObrin() {
      const { openContactsSheet } = await import('../signer-contacts/contacts-sheet.tsx');
      const { current } = account;
      openContactsSheet(document, {
        contacts: (current && canSeal(current) && known.current?.signerContacts) || null,
        account: account.remembered?.pubkey ?? null,
        message: ({ pubkey }) => pane.choose(pubkey),
        findRelay(signal) {
          const both = relays.configuration('default').flatMap(({ url, read, write }) => (read && write ? [url] : []));
          return findRelay(both, (urls) => relays.pool('signer-contacts', urls), signal);
        },
      });
    },
  };
  if (page.signerApp) offers.add(createLife(), obrin);

  byId('peopleThread').addEventListener('thread:back', () => {
    const back = byId('peopleBar').querySelector<HTMLElement>('.to-list');
    // a wide window shows the list beside it
    if (back?.checkVisibility()) back.click();
  });
  function countUnread(): void {
    const threads = inbox.current?.threads ?? [];
    const invitations = offers.current.invitationsWaiting?.() ?? 0;
    setUnread(threads.reduce((count, { unread }) => count + unread, invitations));
  }
  inbox.onChange(countUnread);
  offers.onChange(countUnread);
  document.addEventListener('shell:destination', ({ detail }) => {
    const isHere = detail.destination === 'people';
    pane.setShown(isHere);
    if (isHere) inbox.look();
  });
  return {
    openInboxRelays,
    showPerson: pane.choose,
    mayLoseDrafts: () => composer.current?.mayLoseDrafts === true,
  };
}
