/*
 * Draws the list of people into one element and the bar above the conversation into another. What
 * is typed, who is chosen and for which account was drawn last are kept in variables of
 * createPeopleColumn. Handlers change these and call draw, which works everything out anew from
 * the inbox and the account, renders both places and then tells show who is chosen. The first
 * drawing comes at creation, later ones with changes of the inbox, typing and choosing.
 */
import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { shortNpub } from '../account/short-npub.ts';
import type { PageInbox } from './inbox/connect-inbox.ts';
import { INBOX_ACTIONS } from './inbox/inbox-status.ts';
import type { InboxStatus } from './inbox/people-inbox.ts';
import { type PersonRow, personRows } from './people-rows.ts';
import { parsePersonKey } from './search/person-key.ts';
import type { ThreadSubject } from './thread/thread-intro.tsx';

export type PeopleColumnNeeds = {
  readonly list: HTMLElement;
  readonly bar: HTMLElement;
  readonly inbox: PageInbox;
  /** Of whoever acts here. */
  account(): string | null;
  timeText(seconds: number): string;
  signIn(): void;
  openInboxRelays(): void;
  /** Shows what was written with somebody. Told with all news; null while nobody is chosen. */
  show(person: Pick<ThreadSubject, 'pubkey' | 'name' | 'isRequest'> | null): void;
};

/**
 * 99 unread messages still show as 99, from 100 on it is "99+".
 */
const MOST_UNREAD = 99;
const NO_KEY = 'That is not a whole key. Copy all of it, from npub1 on.';

/** The people with whom somebody writes, and above the conversation with one of them who that is. */
export function createPeopleColumn(needs: PeopleColumnNeeds): void {
  const { list, bar, inbox, account, timeText, signIn, openInboxRelays, show } = needs;
  let query = '';
  // A public key. It need not be among the rows: somebody found by key has no thread yet, and a
  // new search can hide the row while the conversation stays open.
  let chosen: string | null = null;
  // Compared with the account at the next drawing, to notice that somebody signed out or changed
  // accounts.
  let drawnFor = account();

  function choose(peer: string | null): void {
    chosen = peer;
    draw();
  }

  // The button under the list does what the state needs: switch the inbox on, open the relay
  // settings, or else ask again. Refreshing does nothing while there is no current inbox.
  function act({ code }: InboxStatus): void {
    if (code === 'off') inbox.choose(true);
    else if (code === 'noRelays') openInboxRelays();
    else inbox.current?.refresh();
  }

  function look(text: string): void {
    query = text;
    draw();
  }

  function draw(): void {
    const pubkey = account();
    // A choice belongs to the account that made it. This must come before the bar and show are
    // reached, or the conversation would stay open under the next account.
    if (pubkey !== drawnFor) chosen = null;
    drawnFor = pubkey;
    const { current } = inbox;
    // Null unless the text is a whole key. It is kept apart from found, so that typing one's own
    // key finds nobody but does not bring up the hint about a damaged key either.
    const key = parsePersonKey(query);
    // nobody writes to themselves
    const found = key === pubkey ? null : key;
    // With a found key this is one row, otherwise one for each thread.
    const rows =
      current && pubkey
        ? personRows(current.threads, found, { account: pubkey, isKnown: current.isKnown, timeText })
        : [];
    // Preact compares with what it rendered into the same element before, so the search field
    // keeps its text and focus while the rows change.
    render(
      <>
        <div class="list-head">
          <h2 id="peopleTitle">People</h2>
        </div>
        {pubkey === null ? (
          <div class="empty">
            <p>Sign in with Nostr to send messages.</p>
            <button type="button" onClick={signIn}>
              Sign in
            </button>
          </div>
        ) : (
          <>
            <SearchField look={look} choose={() => found && choose(found)} />
            <p id="peopleStatus" class="hint" role="status">
              {query.trim() && !key ? NO_KEY : ''}
            </p>
            <StatusLine status={current?.status ?? null} act={act} />
            <ul id="peopleRows" class="list-body" aria-labelledby="peopleTitle">
              {rows.map((row) => (
                <Row key={row.pubkey} row={row} isChosen={row.pubkey === chosen} choose={choose} />
              ))}
            </ul>
          </>
        )}
      </>,
      list,
    );
    // With nobody chosen this renders null, which empties the bar.
    render(chosen && <Bar peer={chosen} leave={() => choose(null)} />, bar);
    const hasWritten = current?.threads.some(({ peer }) => peer === chosen);
    // A request is a thread with somebody whom the account does not know. A stranger who was just
    // found by key has no thread, so writing to them first is no request. Without a current inbox
    // hasWritten is undefined, which counts as no.
    const isRequest = chosen !== null && hasWritten === true && !current?.isKnown(chosen);
    show(chosen === null ? null : { pubkey: chosen, name: shortNpub(chosen), isRequest });
  }

  inbox.onChange(draw);
  draw();
}

type SearchFieldProps = { look(text: string): void; choose(): void };

const SearchField = ({ look, choose }: SearchFieldProps) => (
  <form
    class="search-field"
    autocomplete="off"
    onSubmit={(event) => {
      // Otherwise the browser would send the form and load the page anew.
      event.preventDefault();
      choose();
    }}
  >
    <Icon name="search" />
    <input
      id="peopleQuery"
      type="search"
      placeholder="Somebody’s npub"
      aria-label="Find a person"
      aria-describedby="peopleStatus"
      onInput={({ currentTarget }) => look(currentTarget.value)}
    />
  </form>
);

type StatusLineProps = { readonly status: InboxStatus | null; act(status: InboxStatus): void };

/**
 * The paragraph stays in the page also without a status: screen readers announce changes of a live
 * region that is already there.
 */
const StatusLine = ({ status, act }: StatusLineProps) => (
  <p id="peopleInboxLine" class="hint" role="status">
    {status && (
      <>
        {status.text}{' '}
        {INBOX_ACTIONS[status.code] && (
          <button class="link-button" type="button" onClick={() => act(status)}>
            {INBOX_ACTIONS[status.code]}
          </button>
        )}
      </>
    )}
  </p>
);

type RowProps = { readonly row: PersonRow; readonly isChosen: boolean; choose(peer: string): void };

/**
 * A false isChosen becomes undefined, which leaves aria-current out instead of writing "false".
 */
const Row = ({ row: { pubkey, title, line, note, unread }, isChosen, choose }: RowProps) => (
  <li>
    <button class="row" type="button" aria-current={isChosen || undefined} onClick={() => choose(pubkey)}>
      <PersonAvatar pubkey={pubkey} name={title} picture={null} />
      <span class="row-title">{title}</span>
      {note && <span class="row-side">{note}</span>}
      {line && (
        <span class="row-line" dir="auto">
          {line}
        </span>
      )}
      {unread > 0 && (
        <span class="badge">
          {unread > MOST_UNREAD ? `${MOST_UNREAD}+` : unread}
          <span class="for-ears"> unread</span>
        </span>
      )}
    </button>
  </li>
);

const Bar = ({ peer, leave }: { readonly peer: string; leave(): void }) => (
  <>
    <button class="icon-button to-list" type="button" aria-label="Back to people" onClick={leave}>
      <Icon name="back" />
    </button>
    <PersonAvatar pubkey={peer} name={shortNpub(peer)} picture={null} />
    <div class="room-names">
      <h1>{shortNpub(peer)}</h1>
      <p>Nostr messages</p>
    </div>
  </>
);
