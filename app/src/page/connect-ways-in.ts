import { NEEDS_NOSTR } from '../account/network/account-network.ts';
import { connectGuests, type Guests } from '../joining/connect-guests.ts';
import { createNewRoomSheet } from '../joining/create/new-room-sheet.tsx';
import { openInvite } from '../joining/invite/invite-dialog.tsx';
import { openLinkSheet } from '../joining/link/open-link-sheet.tsx';
import { createWaysIn, type WaysIn } from '../joining/ways-in.ts';
import { encodeShareFragment } from '../open/share-fragment.ts';
import type { PersonStore } from '../records/stores.ts';
import type { ConnectedPerson } from './connect-person.ts';
import { byId } from './page-elements.ts';
import type { PageWorld } from './page-world.ts';

export type ConnectedWaysIn = {
  /** For whoever acts here now: ask anew each time. */
  rooms(): WaysIn;
  readonly guests: Guests;
  /** These open their dialogs. */
  newRoom(): void;
  openLink(): void;
  invite(): void;
};

/** How rooms come on screen, and how others come into them. */
export function connectWaysIn(world: PageWorld, { person, network, relays }: ConnectedPerson): ConnectedWaysIn {
  const { stage, clock, lock, archives, window, linkBase, defaultRelays, leave, showStatus } = world;
  const guests = connectGuests({
    knocks: byId('knocks'),
    person,
    relays,
    clock,
    lock,
    leave,
    showStatus,
  });

  // What began for one person is written to that person's records, also when somebody else acts here before it ends.
  const waysIn = new Map<PersonStore, WaysIn>();
  function rooms(): WaysIn {
    const store = person.records();
    const known = waysIn.get(store);
    if (known) return known;
    const made = createWaysIn({
      stage,
      person,
      store,
      clock,
      lock,
      relays,
      archives,
      defaultRelays,
      linkBase,
      showStatus,
      guests,
    });
    waysIn.set(store, made);
    return made;
  }

  const newRoom = createNewRoomSheet({
    document: window.document,
    needsName: () => person.name() === null,
    async start({ roomName, yourName }, signal) {
      if (!network.nostr) return NEEDS_NOSTR;
      person.rename(yourName);
      await rooms().start(roomName, signal);
      return null;
    },
  });
  const openLink = () => openLinkSheet(window.document, (fragment) => rooms().open(`${linkBase}#${fragment}`));

  for (const id of ['newRoom', 'newMenuRoom'] as const) byId(id).addEventListener('click', newRoom);
  for (const id of ['homeOpenLink', 'newMenuLink'] as const) byId(id).addEventListener('click', openLink);
  return {
    rooms,
    guests,
    newRoom,
    openLink,
    invite() {
      const { shown } = stage;
      if (!shown?.access) return;
      const { access } = shown;
      const link = `${linkBase}#${encodeShareFragment(access)}`;
      openInvite(window.document, shown, { link, invitation: access.invitation });
    },
  };
}
