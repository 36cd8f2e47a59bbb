/*
 * Draws the list of people from its props: search field, status lines, rows by section, the empty
 * state and invitations. It keeps no state of its own; gestures go out through `actions`, and the
 * caller renders again with new props. Rows counts people across all sections and stops at `most`,
 * and ListEnd asks for more when the end of the list comes near.
 */
import type { ComponentChild } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import { rowFrom } from '../../../../lib/ui/row-keys.ts';
import { whenSeen } from '../../../../lib/ui/when-seen.ts';
import type { PeopleEntry } from '../directory.ts';
import type { InboxStatus } from '../inbox/inbox-status.ts';
import { INBOX_ACTIONS } from '../inbox/inbox-status.ts';
import type { followingNote, PeopleSection, PersonRow } from './people-sections.ts';
import { Row, type RowActions } from './person-row.tsx';

export type PeopleListProps = {
  readonly sections: readonly PeopleSection[];
  /**
   * Called for the rows that are drawn and not for the rest, so a long directory costs no more
   * than `most` calls.
   */
  rowOf(entry: PeopleEntry): PersonRow;
  readonly chosen: string | null;
  readonly actions: ListActions;
  readonly inboxStatus: InboxStatus | null;
  /** How an action or a search went, and what else there is to say. */
  readonly note: string;
  /** What may be asked of the search relay. Null while nothing may. */
  readonly search: { readonly text: string; readonly server: string; readonly isRunning: boolean } | null;
  /** Why nobody is shown whom the person follows. */
  readonly following: ReturnType<typeof followingNote>;
  readonly isEmpty: boolean;
  /** Ways to add somebody. */
  readonly ways: readonly MenuItem[];
  /**
   * Undefined while nobody offers it, and then its button is absent.
   */
  readonly linkObrin: (() => void) | undefined;
  /** So many rows are drawn. */
  readonly most: number;
  /** What others would like the person to open. */
  readonly invitations: ComponentChild;
};

export type ListActions = RowActions & {
  look(text: string): void;
  /** From the search field. */
  enter(): void;
  /**
   * Its button appears when INBOX_ACTIONS has a label for the code of the status; other statuses
   * are text alone.
   */
  mendInbox(status: InboxStatus): void;
  searchNostr(): void;
  turnOnProfiles(): void;
  showMore(): void;
  /** Somebody points at the rows, or no longer does. */
  held(how: 'pointer' | 'focus', isHeld: boolean): void;
};

/**
 * Both status paragraphs are rendered even when they are empty. Screen readers announce a change
 * inside a live region that is already in the page, and can miss one that is inserted together
 * with its text.
 */
export function PeopleList(props: PeopleListProps) {
  const { actions, inboxStatus, note, isEmpty, ways, linkObrin, invitations } = props;
  return (
    <>
      <div class="list-head">
        <h2 id="peopleTitle" tabIndex={-1}>
          People
        </h2>
        {ways.length > 0 && (
          <MenuButton id="peopleAddMenu" label="Add a contact" class="icon-button" sections={() => [ways]}>
            <Icon name="personAdd" />
          </MenuButton>
        )}
      </div>
      <SearchField {...actions} />
      <p id="peopleInboxLine" class="hint" role="status">
        {inboxStatus && (
          <>
            {inboxStatus.text}{' '}
            {INBOX_ACTIONS[inboxStatus.code] && (
              <button class="link-button" type="button" onClick={() => actions.mendInbox(inboxStatus)}>
                {INBOX_ACTIONS[inboxStatus.code]}
              </button>
            )}
          </>
        )}
      </p>
      <p id="peopleStatus" class="hint" role="status">
        {note}
      </p>
      <Rows {...props} />
      {isEmpty && (
        <div id="peopleEmpty" class="empty">
          <p>No contacts yet.</p>
          {ways.length > 0 && (
            <button class="primary" type="button" popovertarget="peopleAddMenu">
              Add a contact
            </button>
          )}
          {linkObrin && (
            <button type="button" onClick={linkObrin}>
              Link Obrin contacts
            </button>
          )}
        </div>
      )}
      {invitations}
    </>
  );
}

/**
 * The input gets no value from the props, so its text lives in the DOM. Whoever clears the query
 * must empty the field as well.
 */
const SearchField = ({ look, enter }: Pick<ListActions, 'look' | 'enter'>) => (
  <form
    class="search-field"
    autocomplete="off"
    onSubmit={(event) => {
      // Without this, Enter would submit the form and load the page anew.
      event.preventDefault();
      enter();
    }}
  >
    <Icon name="search" />
    <input
      id="peopleQuery"
      type="search"
      placeholder="Name or npub"
      aria-label="Find a person"
      onInput={({ currentTarget }) => look(currentTarget.value)}
    />
  </form>
);

function Rows({ sections, search, following, chosen, actions, rowOf, most }: PeopleListProps) {
  const all = sections.flatMap(({ people }) => people);
  // One row is the tab stop: the chosen one if it is among those drawn, otherwise the first. With
  // 30 rows drawn and the chosen person in place 40, it is the first, since a row that is not
  // drawn cannot take the focus.
  const tabStop = all.slice(0, most).find(({ pubkey }) => pubkey === chosen) ?? all[0];
  // Counts the people in the sections ahead, to share `most` out from the top. With 30 rows for
  // sections of 12, 25 and 8, the second shows 18 and the third max(0, 30 − 37) = 0. Without the
  // max, slice(0, −7) would still give one person of the third.
  const before = (index: number) => sections.slice(0, index).reduce((count, { people }) => count + people.length, 0);
  // Moving the focus from one row to another fires focusout too. The element that receives the
  // focus then lies inside the list and the hold goes on; it ends when that element is elsewhere
  // or there is none.
  const { held } = actions;
  return (
    <ul
      id="peopleRows"
      class="list-body"
      aria-labelledby="peopleTitle"
      onPointerEnter={() => held('pointer', true)}
      onPointerLeave={() => held('pointer', false)}
      onFocusIn={() => held('focus', true)}
      onFocusOut={({ currentTarget, relatedTarget }) =>
        held('focus', relatedTarget instanceof Node && currentTarget.contains(relatedTarget))
      }
      onKeyDown={(event) => {
        // A key that leads to no row keeps its usual effect, such as Enter on the focused button.
        const next = rowFrom(event, '.personRow > button');
        if (!next) return;
        event.preventDefault();
        next.focus();
      }}
    >
      {search && (
        <li>
          <button
            id="peopleSearchNostr"
            class="row"
            type="button"
            disabled={search.isRunning}
            onClick={actions.searchNostr}
          >
            <span class="row-icon">
              <Icon name="search" />
            </span>
            <span class="row-title" dir="auto">
              Search Nostr for “{search.text}”
            </span>
            <span class="row-line">Asks {search.server}</span>
          </button>
        </li>
      )}
      {sections.map(({ title, people }, index) => (
        <Section key={title} title={title}>
          {people.slice(0, Math.max(0, most - before(index))).map((entry) => (
            <Row
              key={entry.pubkey}
              actions={actions}
              row={rowOf(entry)}
              isChosen={entry.pubkey === chosen}
              isTabStop={entry === tabStop}
            />
          ))}
        </Section>
      ))}
      {following && (
        <li data-section="Following">
          <h3 class="list-heading">Following</h3>
          <p class="hint">{following.text}</p>
          {following.canTurnOn && (
            <button type="button" onClick={actions.turnOnProfiles}>
              Turn on public profiles
            </button>
          )}
        </li>
      )}
      {all.length > most && <ListEnd key={`after-${most}`} reached={actions.showMore} />}
    </ul>
  );
}

type SectionProps = { readonly title: PeopleSection['title']; readonly children: readonly ComponentChild[] };

/**
 * A section whose people all lie beyond the limit, or that has none, leaves no heading behind. The
 * pane finds rows by `data-section` when Enter is pressed in the search field, so the attribute
 * must stay on the element around them.
 */
const Section = ({ title, children }: SectionProps) =>
  children.length === 0 ? null : (
    <li data-section={title}>
      <h3 class="list-heading">{title}</h3>
      <ul aria-label={title}>{children}</ul>
    </li>
  );

/** Rows are drawn before anybody has scrolled to them. */
const AHEAD_PX = 600;

/**
 * Its key in Rows contains `most`, so growing from 30 to 130 rows mounts a new element and watches
 * that one. The effect alone would not run again, as `reached` stays the same function, and a list
 * whose end is still in sight would stop growing.
 */
function ListEnd({ reached }: { reached(): void }) {
  const end = useRef<HTMLLIElement>(null);
  // A layout effect runs once the element is in the page. What whenSeen returns is handed back as
  // the cleanup, which runs when this element goes or `reached` changes.
  useLayoutEffect(() => (end.current ? whenSeen(end.current, reached, AHEAD_PX) : undefined), [reached]);
  return <li ref={end} class="list-end" aria-hidden="true" />;
}
