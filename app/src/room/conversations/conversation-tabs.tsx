/*
 * Draws the conversations of a room as buttons in a row, with a link to the next unread one, and
 * hands presses back to the followed conversations. Nothing here remembers which tab is chosen: a
 * press goes to selectConversation, which tells its listeners, and the whole row is drawn again
 * from fresh rows. With fewer than two tabs the element is left empty. Draft is shared with the
 * page that lists the same conversations.
 */
import { render } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { shortCount } from '../../../../lib/ui/short-count.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { type ConversationRow, countUnread, draftText, nextUnread, tabsAmong, wordsOf } from './conversation-list.ts';
import type { FollowedConversations } from './follow-conversations.ts';

/** Shows the room's conversations above its messages, where there are several. */
export function showConversationTabs(room: OpenRoom, element: HTMLElement, conversations: FollowedConversations): void {
  room.page.stage.whileShown(room, (shown) => {
    const draw = () => {
      // These are read inside draw because current and hasAgents are getters; taken once outside,
      // they would keep their first values.
      const { current, hasAgents, selectConversation } = conversations;
      const rows = conversations.rows();
      const tabs = tabsAmong(rows, current, hasAgents);
      render(
        tabs.length > 1 && (
          <div class="conversations">
            <Tabs tabs={tabs} current={current} select={selectConversation} />
            <NextUnread row={nextUnread(rows, current)} select={selectConversation} />
          </div>
        ),
        element,
      );
    };
    shown.onClose(conversations.onChange(draw));
    // Rendering null unmounts the components, so that their effects end and the element is empty
    // for whatever is shown next.
    shown.onClose(() => render(null, element));
    // The listener hears later changes alone, so the first drawing has to be asked for.
    draw();
  });
}

type Select = { select(name: string): void };

const Tabs = ({
  tabs,
  current,
  select,
}: Select & { readonly tabs: readonly ConversationRow[]; readonly current: string }) => (
  <nav id="conversationNav" class="tabs" aria-label="Conversations in this room" onKeyDown={moveAmongTabs}>
    {tabs.map((row) => (
      <Tab key={row.name} row={row} isCurrent={row.name === current} select={select} />
    ))}
  </nav>
);

function Tab({ row, isCurrent, select }: Select & { readonly row: ConversationRow; readonly isCurrent: boolean }) {
  const { name, unread } = row;
  const { label, about } = wordsOf(name);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // Runs when a tab appears or becomes the current one, not when its counts change, so new
    // messages don't move a row the person has scrolled.
    if (isCurrent) button.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isCurrent]);
  return (
    <button ref={button} type="button" title={about} aria-pressed={isCurrent} onClick={() => select(name)}>
      <span class="tab-name">{label}</span>
      <Draft row={row} />
      <Count count={unread.people} what="unread messages" />
      <Count count={unread.agents} what="from agents" isQuiet />
    </button>
  );
}

export const Draft = ({ row }: { readonly row: ConversationRow }) => {
  const text = draftText(row);
  return text && <span class="draft-word">{text}</span>;
};

type CountProps = { readonly count: number; readonly what: string; readonly isQuiet?: boolean };

const Count = ({ count, what, isQuiet = false }: CountProps) =>
  count > 0 && (
    <span class={isQuiet ? 'badge quiet' : 'badge'} role="img" aria-label={`${count} ${what}`}>
      {shortCount(count)}
    </span>
  );

function NextUnread({ row, select }: Select & { readonly row: ConversationRow | null }) {
  if (!row) return null;
  const text = `Next unread: ${wordsOf(row.name).label} (${shortCount(countUnread(row))})`;
  return (
    <button
      id="nextUnread"
      class="link-button"
      type="button"
      title={text}
      onClick={({ currentTarget }) => {
        // Taken before the selection, which has the tabs drawn again and can remove this button.
        const { ownerDocument: document } = currentTarget;
        select(row.name);
        // the button may have gone with what was unread
        document.getElementById('chatViewport')?.focus({ preventScroll: true });
      }}
    >
      {text}
    </button>
  );
}

function moveAmongTabs(event: KeyboardEvent & { readonly currentTarget: HTMLElement }): void {
  const tabs = [...event.currentTarget.querySelectorAll('button')];
  const at = tabs.indexOf(event.target as HTMLButtonElement);
  // Both ends wrap. With 4 tabs, ArrowRight on the last gives 4 % 4 = 0, the first; ArrowLeft on
  // the first gives -1 % 4 = -1, which at() takes as the last, as it does for End.
  const places: Readonly<Record<string, number>> = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 };
  const place = places[event.key];
  // Other keys keep what the browser does with them, since preventDefault comes after this return.
  if (at < 0 || place === undefined) return;
  event.preventDefault();
  tabs.at(place % tabs.length)?.focus();
}
