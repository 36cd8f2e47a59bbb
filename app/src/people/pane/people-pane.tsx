/*
 * Brings the known people, the inbox, the offers and the search text together into one rendered
 * list, and hands the chosen person to a view of their own. It all meets in draw(), which works
 * from the variables of the closure: gestures and news change one of them and then draw, at once
 * or after a short wait. The directory is kept from one draw to the next, so news must set it to
 * null. While the pane is hidden, news does that and no more.
 */
import { render } from 'preact';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { MenuItem } from '../../../../lib/ui/menu.tsx';
import type { PeoplePictures } from '../../pictures/people-pictures.ts';
import { type PeopleDirectory, type PeopleEntry, peopleDirectory, strangerEntry } from '../directory.ts';
import type { PageInbox } from '../inbox/connect-inbox.ts';
import type { InboxStatus } from '../inbox/inbox-status.ts';
import type { KnownPeople } from '../known-people.ts';
import type { PeopleSearch } from '../search/people-search.ts';
import { looksLikeKey, parsePersonKey, peopleSearchText } from '../search/person-key.ts';
import type { ChosenPersonView } from './chosen-person.tsx';
import type { PeopleOffers } from './host.ts';
import { createNostrSearch } from './nostr-search.ts';
import { type ListActions, PeopleList } from './people-list.tsx';
import { followingNote, NEW_MESSAGES, type PeopleQuery, peopleSections, rowOf } from './people-sections.ts';

export type PeoplePaneNeeds = {
  /** `peopleList` of the page's own markup. */
  readonly list: HTMLElement;
  readonly clock: Clock;
  readonly known: KnownPeople;
  readonly inbox: Pick<PageInbox, 'current' | 'onChange'>;
  readonly offers: PeopleOffers;
  readonly pictures: Pick<PeoplePictures, 'at'>;
  /** Who was chosen in the list. */
  readonly person: ChosenPersonView;
  readonly search: PeopleSearch;
  readonly publicProfiles: { readonly mayUse: boolean; turnOn(): void };
  signIn(): void;
  mendInbox(status: InboxStatus): void;
};

/** The people whom the account knows, and who each of them is. */
export interface PeoplePane {
  /** The person has come here, or looks elsewhere now. */
  setShown(isShown: boolean): void;
  choose(pubkey: string): void;
  /** Back to the list, where the note stands then, as long as it holds. */
  leave(note: string, holds?: () => boolean): void;
}

type FoundPerson = Pick<PeopleEntry, 'pubkey' | 'name'>;

const NO_KEY = 'That is not a whole key. Copy all of it, from npub1 on.';
const BLOCKED = 'You have blocked this person.';
const NOBODY_FOUND = 'No matching contacts or conversations.';
/** As many as a high window shows. */
const FIRST_ROWS = 30;
const MORE_ROWS = 100;
/** Profiles come by the dozen. */
const TOGETHER_MS = 50;

export function createPeoplePane(needs: PeoplePaneNeeds): PeoplePane {
  const { list, clock, known, inbox, offers, person, publicProfiles } = needs;
  let isShown = false;
  let directory: PeopleDirectory | null = null;
  let query = '';
  let most = FIRST_ROWS;
  let chosen: string | null = null;
  // The account of the last draw, null when signed out. A difference tells draw() that another
  // person sits here now.
  let drawnFor: string | null = null;
  // Undefined until the first draw. That differs from null, so the first draw reaches the person's
  // view even when nobody is chosen.
  let drawnPerson: PeopleEntry | null | undefined;
  /** Whom a search had found, and who was chosen when the person left. */
  let foundBefore: readonly FoundPerson[] = [];
  let note = '';
  let noteHolds = () => true;
  let stopWaiting: (() => void) | null = null;
  /** While somebody points at the rows, or moves among them, each stays where it is. */
  const holds = new Set<'pointer' | 'focus'>();
  // Where each key stood in the last draw without a hold.
  let places: ReadonlyMap<string, number> = new Map();

  const search = createNostrSearch({ clock, search: needs.search.find, onChange: draw });

  // The directory goes at once, so a draw that comes before the timer reads fresh data. The first
  // news starts the wait and later news joins it: at 0, 10 and 40 ms, one draw follows at 50 ms.
  function changed(): void {
    directory = null;
    if (isShown) stopWaiting ??= clock.later(draw, TOGETHER_MS);
  }

  function readDirectory(): PeopleDirectory | null {
    const people = known.current;
    if (!people) return null;
    const { current } = inbox;
    const found = peopleDirectory({
      people,
      isBlocked: known.isBlocked,
      chats: offers.chats,
      threads: current?.threads ?? [],
      isKnown: (pubkey) => current?.isKnown(pubkey) === true,
    });
    // Profiles are wanted for everybody in the directory except those whose messages are still
    // requests.
    people.profiles.want(found.people.flatMap(({ pubkey, isRequest }) => (isRequest ? [] : [pubkey])));
    return found;
  }

  function readQuery(all: PeopleDirectory): PeopleQuery {
    const key = parsePersonKey(query);
    // The account's own key is no person to write to and gives no row.
    const typed = key && key !== known.current?.account ? [{ pubkey: key, name: null }] : [];
    // The map leaves one row for a key. If an answer holds the same key twice, the later name
    // stands.
    const byKey = new Map([...foundBefore, ...typed, ...search.found].map(({ pubkey, name }) => [pubkey, name]));
    const strangers = Array.from(byKey, ([pubkey, name]) => strangerEntry(pubkey, name, all));
    return {
      text: query,
      key,
      places: holds.size > 0 ? places : null,
      strangers: strangers.filter(({ pubkey }) => !known.isBlocked(pubkey)),
    };
  }

  function draw(): void {
    // This draw covers whatever the timer was waiting for.
    stopWaiting?.();
    stopWaiting = null;
    const account = known.current?.account ?? null;
    if (account !== drawnFor) {
      [chosen, note] = [null, ''];
      // May run inside draw() because the reset tells no listener. If it did, draw() would start
      // again before `drawnFor` is set, without end.
      forgetSearch();
    }
    drawnFor = account;
    if (!noteHolds()) note = '';
    directory ??= readDirectory();
    if (!directory) {
      render(<SignedOut signIn={needs.signIn} />, list);
      person.draw(null);
      drawnPerson = null;
      return;
    }
    const asked = readQuery(directory);
    const sections = peopleSections(directory, asked);
    const people = sections.flatMap((section) => section.people);
    if (holds.size === 0) places = new Map(people.map(({ pubkey }, place) => [pubkey, place]));

    // Looks in the whole directory and not in the sections, so a search that hides the row of the
    // chosen person leaves them open. Somebody who is in neither list, such as a person just
    // blocked, is no longer chosen, and does not become so again by coming back.
    const entry = [...directory.people, ...asked.strangers].find(({ pubkey }) => pubkey === chosen) ?? null;
    if (!entry) chosen = null;

    const { server } = needs.search;
    const text = peopleSearchText(query.toLowerCase());
    const canSearch = server !== null && text !== null && asked.key === null;
    // New messages stay in view during a search whether they match or not, so they are no hit.
    const isFound = sections.some(({ title }) => title !== NEW_MESSAGES);
    // When the relay can be asked, the row that offers it stands in place of this note.
    const isNobody = query.trim() !== '' && !isFound && !canSearch;
    // Gives way to what leave() said and to the note of the search, and goes before the
    // directory's own.
    const nobody = isNobody ? whyNobody(asked.key) : '';
    render(
      <PeopleList
        sections={sections}
        actions={actions}
        most={most}
        chosen={chosen}
        ways={ways()}
        rowOf={(entry) => rowOf(entry, clock.nowMs())}
        inboxStatus={inbox.current?.status ?? null}
        note={note || search.note || nobody || directory.note || ''}
        search={canSearch ? { text, server, isRunning: search.isRunning } : null}
        following={query === '' ? followingNote(directory, publicProfiles.mayUse) : null}
        isEmpty={query === '' && directory.people.length === 0 && directory.followStatus !== 'looking'}
        linkObrin={offers.current.linkObrin}
        invitations={offers.current.invitations?.()}
      />,
      list,
    );
    // a key that is pressed in the search field changes nothing there
    if (entry !== drawnPerson) person.draw(entry);
    drawnPerson = entry;
  }

  function forgetSearch(): void {
    search.reset();
    query = '';
    foundBefore = [];
    // The field keeps its own text, apart from `query`. When signed out there is no field, and the
    // loop does nothing.
    for (const field of list.querySelectorAll<HTMLInputElement>('#peopleQuery')) field.value = '';
  }

  function whyNobody(key: string | null): string {
    if (key === null) return looksLikeKey(query) ? NO_KEY : NOBODY_FOUND;
    // A whole key arrives here without a row when it is blocked or the account's own.
    return known.inRooms.has(key) ? BLOCKED : NOBODY_FOUND;
  }

  function ways(): readonly MenuItem[] {
    const { pasteCard, linkObrin, showMyCard } = offers.current;
    const all = [
      ['Paste a contact card or its link…', pasteCard],
      ['Link Obrin contacts…', linkObrin],
      ['Show my card', showMyCard],
    ] as const;
    // What nobody offers has no entry. With none left, the button that opens the menu is gone too.
    return all.flatMap(([label, run]) => (run ? [{ label, run }] : []));
  }

  function choose(pubkey: string | null): void {
    chosen = pubkey;
    note = '';
    draw();
  }

  const actions: ListActions = {
    choose,
    pictureAt: needs.pictures.at,
    look(text) {
      query = text;
      foundBefore = [];
      note = '';
      most = FIRST_ROWS;
      // Otherwise a pointer resting on the rows would put the new hits in the places of the old
      // list.
      holds.clear();
      search.reset();
      draw();
    },
    enter() {
      const found = `[data-section]:not([data-section="${NEW_MESSAGES}"])`;
      const rows = list.querySelectorAll<HTMLElement>(`${found} .personRow > button`);
      // With two hits or more, Enter does nothing. The click takes the same way as one by hand.
      if (rows.length === 1) rows[0]?.click();
    },
    mendInbox: needs.mendInbox,
    searchNostr() {
      const text = peopleSearchText(query.toLowerCase());
      if (text) search.start(text);
    },
    turnOnProfiles: publicProfiles.turnOn,
    showMore() {
      most += MORE_ROWS;
      draw();
    },
    held(how, isHeld) {
      if (isHeld) holds.add(how);
      else if (holds.delete(how) && holds.size === 0) draw();
    },
  };

  known.onChange(changed);
  known.onProfile(changed);
  inbox.onChange(() => {
    directory = null;
    // what somebody writes shows at once
    if (isShown) draw();
  });
  return {
    setShown(next) {
      isShown = next;
      if (isShown) {
        draw();
        return;
      }
      // Has to come before the next line, since it empties `foundBefore`. Somebody found through a
      // key or on Nostr is in no directory; without being kept there, they would no longer be
      // chosen at the next draw.
      forgetSearch();
      if (drawnPerson?.section === 'nostr') foundBefore = [drawnPerson];
      holds.clear();
      person.closeInfo();
    },
    choose,
    leave(said, holds = () => true) {
      // Read first, because choose(null) forgets it. That call also clears the note, so the new
      // one is set afterwards and drawn a second time.
      const before = chosen;
      choose(null);
      [note, noteHolds] = [said, holds];
      draw();
      // Puts the focus back on the row from which the person came. After a block that row is gone,
      // and the focus is left alone.
      list.querySelector<HTMLElement>(`[data-person="${before}"] > button`)?.focus();
    },
  };
}

const SignedOut = ({ signIn }: { signIn(): void }) => (
  <>
    <div class="list-head">
      <h2 id="peopleTitle">People</h2>
    </div>
    <div class="empty">
      <p>Sign in with Nostr to send messages.</p>
      <button type="button" onClick={signIn}>
        Sign in
      </button>
    </div>
  </>
);
