/*
 * Wires the People features together, each as a part that is built from the page and reaches
 * others through `.of(page)`. Known people rest on the acting person, the lookup settings and the
 * offers; the inbox rests on known people, and the People view on all of these. The inbox also
 * reports back to known people whom the person writes to. Extension messages come last, as they
 * lead into both the inbox and the view.
 */
import { part } from '../../../lib/flow/parts.ts';
import { createLookupSettings } from '../account/profile/profile-settings.ts';
import type { Page } from '../open/page.ts';
import { actingPerson, destinations, openSettings } from '../open/page-parts.ts';
import { createKeptPictures } from '../pictures/kept-pictures.ts';
import { createPeoplePictures } from '../pictures/people-pictures.ts';
import { connectPeople } from './connect-people.ts';
import { keepInvitation, ringOfPictures } from './host.ts';
import { connectInbox } from './inbox/connect-inbox.ts';
import { followKnownPeople } from './known-people.ts';
import { connectExtensionMessages } from './messages-dialog/extension-messages.ts';
import { createPeopleOffers } from './pane/host.ts';

/** What this device may ask about people in public. */
export const lookupSettings = part('lookup settings', ({ store }: Page) => createLookupSettings(store));

export const peoplePictures = part('pictures of people', (page: Page) => {
  const { window, network, clock, largeRecords, lock } = page;
  const lookups = lookupSettings.of(page);
  const pictures = createPeoplePictures({
    kept: createKeptPictures(largeRecords.of('', 'pictures'), lock),
    clock,
    load: network.fetch,
    mayAsk: network.current,
    Ring: ringOfPictures.of(page),
  });
  // earlier versions kept them in the clear
  void window.caches.delete('quendle-people-pictures-v1').catch(() => {});
  // The right side runs only when the left is false, so pictures are cleared when Nostr is
  // switched off, and by the next line when profile lookups are.
  network.listen(() => network.nostr || pictures.clear());
  lookups.listen(() => lookups.profiles || pictures.clear());
  return pictures;
});

export const peopleOffers = part('what can be done with people', (_page: Page) => createPeopleOffers());

export const knownPeople = part('known people', (page: Page) =>
  followKnownPeople(page, actingPerson.of(page), lookupSettings.of(page), peopleOffers.of(page)),
);

/** Private messages. */
export const peopleInbox = part('private messages', (page: Page) => {
  const known = knownPeople.of(page);
  const inbox = connectInbox(page, actingPerson.of(page), known, keepInvitation.of(page));
  inbox.onChange(() => {
    // A thread with `sent` 0 holds nothing from the person, so its peer does not count as somebody
    // they write to. Without a current inbox this is undefined, and `new Set(undefined)` is empty,
    // which clears the earlier list.
    const written = inbox.current?.threads.filter(({ sent }) => sent > 0).map(({ peer }) => peer);
    known.writesTo(new Set(written));
  });
  return inbox;
});

export const peopleOnScreen = part('people', (page: Page) =>
  connectPeople(page, {
    people: actingPerson.of(page),
    lookups: lookupSettings.of(page),
    pictures: peoplePictures.of(page),
    offers: peopleOffers.of(page),
    known: knownPeople.of(page),
    inbox: peopleInbox.of(page),
    setUnread: destinations.of(page).setUnread,
    openAccount: () => void openSettings.of(page)('account'),
  }),
);

/** Messages that a browser extension can open. */
export const extensionMessages = part('messages of an extension', (page: Page) => {
  const inbox = peopleInbox.of(page);
  const { showDestination } = destinations.of(page);
  const { showPerson } = peopleOnScreen.of(page);
  return connectExtensionMessages(page, actingPerson.of(page), {
    // Asked for at each opening, because the current inbox can change or be null.
    inbox: () => inbox.current,
    keepInvitation: keepInvitation.of(page),
    isBlocked: knownPeople.of(page).isBlocked,
    reply(pubkey) {
      // People is brought up first, and then the person is chosen in it.
      showDestination('people');
      showPerson(pubkey);
    },
    reviewInvitations: () => showDestination('people'),
  });
});
