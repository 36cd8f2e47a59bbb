/*
 * Builds the real pane and the real view of a chosen person over a small account in memory, for
 * tests in a browser page. The getters read one `world` value, so change() swaps it, tells the
 * listeners, and the same objects then answer differently. Blocking has a set of its own and tells
 * the same listeners. Nothing is offered at first; a test adds offers through the returned
 * `offers`.
 */
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { NO_CONTACTS } from '../../signer-contacts/view.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import type { InboxThread } from '../inbox/threads.ts';
import type { AccountPeople, KnownPeople } from '../known-people.ts';
import { type ChosenPersonNeeds, createChosenPerson } from './chosen-person.tsx';
import { createPeopleOffers } from './host.ts';
import { createPeoplePane, type PeoplePaneNeeds } from './people-pane.tsx';

export const ME = '0'.repeat(64);

export type PaneWorld = {
  readonly account: string | null;
  /** Whom the person follows, by their names. */
  readonly follows: ReadonlyMap<string, string>;
  readonly followStatus: AccountPeople['follows']['status'];
  readonly threads: readonly InboxThread[];
  /** Who has written, and is not known. */
  readonly strangers: readonly string[];
  readonly status: PeopleInbox['status'];
};

const NOBODY: PaneWorld = {
  account: ME,
  follows: new Map(),
  followStatus: 'known',
  threads: [],
  strangers: [],
  status: null,
};

/**
 * The author is the peer unless another is given: threadWith(BEN, 'See you', 0, ME) is a message
 * that the account itself sent, with nothing unread.
 */
export const threadWith = (peer: string, text: string, unread = 1, author = peer): InboxThread => ({
  peer,
  unread,
  sent: 0,
  messages: [{ id: text, author, sentAt: 1, text, members: [ME, peer], peer }],
});

/**
 * Without a server the pane draws no row for a Nostr search, so `find` is not reached.
 */
const NO_SEARCH: PeoplePaneNeeds['search'] = { server: null, find: async () => [] };

/** The pane of somebody for whom this is the world, in elements of their own. */
export function openPane(
  first: Partial<PaneWorld>,
  {
    show = () => {},
    search = NO_SEARCH,
  }: Partial<Pick<ChosenPersonNeeds, 'show'> & Pick<PeoplePaneNeeds, 'search'>> = {},
) {
  const [list, bar] = [document.createElement('section'), document.createElement('header')];
  list.className = 'people-list';
  document.body.append(list, bar);
  // The known people and the inbox share these listeners. The pane waits a little after news of
  // the first kind but draws at once after the second, so a test can read the list right after
  // change().
  const changed = createListeners();
  const blocked = new Set<string>();
  let world = { ...NOBODY, ...first };

  function change(next: Partial<PaneWorld>): void {
    world = { ...world, ...next };
    changed.tell();
  }

  // The account here stays ME whichever key the world names. What counts is null, which takes the
  // whole object away; a key after null is a change of account for the pane, as it last drew for
  // nobody.
  const people = {
    account: ME,
    signerContacts: { view: NO_CONTACTS, find: () => null },
    cards: { list: [], find: () => null },
    verified: { has: () => false, statusOf: () => ({ status: 'unknown' }) },
    profiles: {
      of: (pubkey: string) => ({ name: world.follows.get(pubkey) ?? null, nip05: null, picture: null }),
      want() {},
    },
    follows: {
      get all() {
        return new Set(world.follows.keys());
      },
      get status() {
        return world.followStatus;
      },
    },
    blocks: {
      has: (pubkey: string) => blocked.has(pubkey),
      async block(pubkey: string) {
        blocked.add(pubkey);
        changed.tell();
      },
      async unblock(pubkey: string) {
        blocked.delete(pubkey);
        changed.tell();
      },
    },
  };
  const known = {
    get current() {
      return world.account === null ? null : people;
    },
    // The same set serves as `inRooms`, from which the pane tells that a typed key is a blocked
    // one.
    isBlocked: (pubkey: string) => blocked.has(pubkey),
    inRooms: blocked,
    onChange: changed.add,
    onProfile: () => () => {},
  } as unknown as KnownPeople;
  const current = {
    get threads() {
      return world.threads;
    },
    get status() {
      return world.status;
    },
    // Everybody counts as known unless the world lists them as strangers.
    isKnown: (pubkey: string) => !world.strangers.includes(pubkey),
  } as PeopleInbox;
  const offers = createPeopleOffers();
  const pictures = { at: () => null };
  // `leave` names `pane`, which is created further down. That works because the arrow reads it
  // when it is called; a call while this view is being created would throw.
  const person = createChosenPerson({
    bar,
    known,
    offers,
    pictures,
    show,
    clock: systemClock,
    rules: {
      whyCannotMessage: () => null,
      needsCard: () => false,
      inviteOptions: (_pubkey, existing) => ({
        privateChat: { existing, enabled: true, reason: null },
        room: { enabled: false, reason: 'Not now.' },
      }),
    },
    write() {},
    say() {},
    leave: (...said) => pane.leave(...said),
  });
  const pane = createPeoplePane({
    list,
    known,
    offers,
    pictures,
    person,
    search,
    clock: systemClock,
    inbox: { current, onChange: changed.add },
    publicProfiles: { mayUse: true, turnOn() {} },
    signIn() {},
    mendInbox() {},
  });
  return {
    list,
    bar,
    pane,
    offers,
    blocks: people.blocks,
    change,
    // The tests look for labels and roles in the whole page, so the elements of one must be gone
    // before the next.
    close: () => [list, bar].map((each) => each.remove()),
  };
}
