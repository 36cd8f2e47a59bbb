/*
 * Draws what was said and done on a card, with a checkbox that leaves only the comments. Each
 * render reads the entries from the card again, and one drawing function serves both the list and
 * the steps folded under an import, so names and marks come out alike in both. The ids of entries
 * also look up writers in a map that an effect fills later. The choice lives in state and is
 * copied to the session storage of the page's window.
 */
import { useState } from 'preact/hooks';
import { isSaid } from '../../../../lib/board/portable/imported-comments.ts';
import { isHexKey } from '../../../../lib/check.ts';
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { personName } from '../../words/people.ts';
import type { BoardPage } from '../page.ts';
import { CardOriginLine } from './card-origin.tsx';
import { entryTimeWords } from './entry-time.ts';
import { FalseName, useFalseNames } from './false-name.tsx';
import { type HistoryEntry, readEntries } from './history-entries.ts';
import type { CardPartProps } from './part.ts';

const COMMENTS_ONLY = 'plosket.commentsOnly';

/** Other programs name an author with their own number for them. */
const NUMBER = / \([\w-]{1,80}\)$/;

/** What was said about a card, and what was done with it. */
export function CardHistory({ page, shown, card }: CardPartProps) {
  // Passed as a function, so storage is read on the first render and not on each one.
  const [isCommentsOnly, setCommentsOnly] = useState(() => readCommentsOnly(page));
  const falseNames = useFalseNames(page, card);
  const nowMs = page.options.clock.nowMs();
  const { entries, origin } = readEntries(card);

  function nameOf(author: string): string {
    // "Maria Lindqvist (5f1a)" becomes "Maria Lindqvist". That is no key, so it is shown as it is
    // and not looked up among the members.
    const name = author.replace(NUMBER, '');
    if (!isHexKey(name)) return name;
    const member = shown.members.find(({ pubkey }) => pubkey === name);
    return member?.name ?? personName(name, shown.view.memberNames);
  }

  function sourceOf(importer: string): string {
    return importer === page.identity.personPubkey ? 'imported' : `imported by ${nameOf(importer)}`;
  }

  function draw({ id, author, text, at, isComment, importedBy }: HistoryEntry) {
    const name = nameOf(author);
    const time = <EntryTime time={at} nowMs={nowMs} />;
    // Undefined until the map has come, and for entries it does not name. Then no mark is drawn.
    const writer = falseNames.get(id);
    const mark = writer && <FalseName name={nameOf(writer)} pubkey={writer} />;
    // Deeds are stored without a full stop, so "renamed this from Tea" gets its own here.
    if (!isComment) {
      return (
        <li key={id} class="deed">
          <p dir="auto">
            <bdi>{name}</bdi> {text}. {mark}
          </p>
          {time}
        </li>
      );
    }
    return (
      <li key={id} class="entry">
        {/* nothing proves that it was that member: their colour would say so */}
        <RoomAvatar roomId={importedBy ? null : author} title={name} />
        {importedBy ? (
          <div class="entry-source">
            <strong dir="auto">{name}</strong> · {at > 0 && <>{time} · </>}
            {sourceOf(importedBy)}
            {mark && <> {mark}</>}
          </div>
        ) : (
          <>
            <strong dir="auto">{name}</strong>
            {mark}
            {time}
          </>
        )}
        <p dir="auto">{text}</p>
      </li>
    );
  }

  return (
    <section class="card-part" aria-labelledby="card-history">
      <h3 id="card-history">Comments and activity</h3>
      {!card.comments.some(isSaid) && <p class="hint">No comments yet.</p>}
      {origin && !isCommentsOnly && (
        <CardOriginLine origin={origin} nowMs={nowMs}>
          {origin.steps.map(draw)}
        </CardOriginLine>
      )}
      <ul class="entries">{entries.filter(({ isComment }) => isComment || !isCommentsOnly).map(draw)}</ul>
      <label class="choice comments-only">
        <input
          type="checkbox"
          name="comments-only"
          checked={isCommentsOnly}
          onChange={({ currentTarget: { checked } }) => {
            setCommentsOnly(checked);
            keepCommentsOnly(page, checked);
          }}
        />
        <span>Comments only</span>
      </label>
    </section>
  );
}

/**
 * An invalid date must leave before the time element is built, because toISOString throws on it.
 * The full time is asked for in seconds, hence the division.
 */
function EntryTime({ time, nowMs }: { readonly time: number; readonly nowMs: number }) {
  const date = new Date(time);
  const words = entryTimeWords(time, nowMs);
  // the writer's clock may not work
  if (Number.isNaN(date.getTime())) return <span class="entry-time">{words}</span>;
  return (
    <time class="entry-time" dateTime={date.toISOString()} title={formatFullTime(time / 1000)}>
      {words}
    </time>
  );
}

const windowOf = ({ root }: BoardPage) => root.ownerDocument.defaultView;

/**
 * Undefined when the document has no window. Reading then gives false, and writing does nothing.
 */
function readCommentsOnly(page: BoardPage): boolean {
  try {
    return windowOf(page)?.sessionStorage.getItem(COMMENTS_ONLY) === '1';
  } catch {
    return false;
  }
}

/**
 * The state is set before this runs, so when storage throws, the choice still holds on screen and
 * is merely not remembered.
 */
function keepCommentsOnly(page: BoardPage, isOn: boolean): void {
  try {
    windowOf(page)?.sessionStorage.setItem(COMMENTS_ONLY, isOn ? '1' : '0');
  } catch (error) {
    console.warn('boards: a choice is not remembered:', error);
  }
}
