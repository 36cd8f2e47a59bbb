import { useEffect, useState } from 'preact/hooks';
import { compareTexts } from '../../../../lib/board/document/order-keys.ts';
import type { ActivityEntry, CardSnapshot, CommentSnapshot } from '../../../../lib/board/view.ts';
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { personName, shortKey } from '../../words/people.ts';
import type { BoardPage } from '../page.ts';
import { entryTimeWords } from './entry-time.ts';
import type { CardPartProps } from './part.ts';

const COMMENTS_ONLY = 'plosket.commentsOnly';

type Entry = (CommentSnapshot | ActivityEntry) & { readonly isComment: boolean };

/** What was said about a card, and what was done with it. */
export function CardHistory({ page, shown, card }: CardPartProps) {
  const [isCommentsOnly, setCommentsOnly] = useState(() => readCommentsOnly(page));
  const falseNames = useFalseNames(page, card);
  const nowMs = page.options.clock.nowMs();
  const nameOf = (pubkey: string) =>
    shown.members.find((member) => member.pubkey === pubkey)?.name ?? personName(pubkey, shown.view.memberNames);
  return (
    <section class="card-part" aria-labelledby="card-history">
      <h3 id="card-history">Comments and activity</h3>
      {card.comments.length === 0 && <p class="hint">No comments yet.</p>}
      <ul class="entries">
        {entriesOf(card)
          .filter(({ isComment }) => isComment || !isCommentsOnly)
          .map(({ id, authorPubkey, text, createdAt, isComment }) => {
            const name = nameOf(authorPubkey);
            const writer = falseNames.get(id);
            const time = <EntryTime time={createdAt} nowMs={nowMs} />;
            const mark = writer && <FalseName name={nameOf(writer)} pubkey={writer} />;
            return isComment ? (
              <li key={id} class="entry">
                <RoomAvatar roomId={authorPubkey} title={name} />
                <strong dir="auto">{name}</strong>
                {mark}
                {time}
                <p dir="auto">{text}</p>
              </li>
            ) : (
              <li key={id} class="deed">
                <p dir="auto">
                  <bdi>{name}</bdi> {text}. {mark}
                </p>
                {time}
              </li>
            );
          })}
      </ul>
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

/** The key stands beside the writer's name, because members can give themselves that of another, too. */
const FalseName = ({ name, pubkey }: { readonly name: string; readonly pubkey: string }) => (
  <span class="false-name">
    Written by <bdi>{name}</bdi>
    {name !== shortKey(pubkey) && ` (${shortKey(pubkey)})`}
  </span>
);

function useFalseNames({ board: { boardId }, options, current }: BoardPage, card: CardSnapshot) {
  const [found, setFound] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    let isWanted = true;
    options.findFalseNames?.(card.id).then(
      (names) => isWanted && setFound(names),
      (error) => current() && console.warn('boards: the writers of a card are not known:', error),
    );
    return () => {
      isWanted = false;
    };
  }, [boardId, card]);
  return found;
}

/** The entries, the oldest first. A text that is stored again and again during typing leaves one line, not twenty. */
const entriesOf = ({ comments, activity }: CardSnapshot): readonly Entry[] =>
  [
    ...comments.map((entry) => ({ ...entry, isComment: true })),
    ...activity.map((entry) => ({ ...entry, isComment: false })),
  ]
    .sort((a, b) => a.createdAt - b.createdAt || compareTexts(a.id, b.id))
    .filter((entry, place, all) => {
      const next = all[place + 1];
      return (
        entry.isComment || next?.isComment || entry.text !== next?.text || entry.authorPubkey !== next.authorPubkey
      );
    });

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

function readCommentsOnly(page: BoardPage): boolean {
  try {
    return windowOf(page)?.sessionStorage.getItem(COMMENTS_ONLY) === '1';
  } catch {
    return false;
  }
}

function keepCommentsOnly(page: BoardPage, isOn: boolean): void {
  try {
    windowOf(page)?.sessionStorage.setItem(COMMENTS_ONLY, isOn ? '1' : '0');
  } catch (error) {
    console.warn('boards: a choice is not remembered:', error);
  }
}
