import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { formatDate, formatExactTime, formatFullTime } from '../../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import type { PersonLabel } from '../log/person-label.ts';
import { isOneself, type Oneself } from '../oneself.ts';
import {
  type ConversationSearch,
  type SearchHit,
  type SearchPicture,
  searchConversation,
} from './conversation-search.ts';

/** The conversation on screen, and whose screen that is. */
export type SearchedConversation = Oneself & {
  readonly title: string;
  readonly chat: Pick<ConversationLog, 'messages' | 'onChange' | 'readPast'>;
  /** How its people are called now. */
  labels(): PersonLabel;
  /** Leads to a message, which may be further back than the log reaches. */
  leadTo(hit: SearchHit): void;
};

export interface SearchDialog {
  /** Searches this conversation from now on. Gives its end. */
  follow(conversation: SearchedConversation): () => void;
  /** Does nothing while none is on screen. */
  open(): void;
}

export function createSearchDialog(document: Document, clock: Clock): SearchDialog {
  let searched: SearchedConversation | null = null;
  let shown: Sheet | null = null;

  return {
    follow(next) {
      shown?.close();
      searched = next;
      return () => {
        if (searched !== next) return;
        searched = null;
        shown?.close();
      };
    },
    open() {
      if (searched) shown = openSearch(document, searched, clock);
    },
  };
}

const openSearch = (document: Document, room: SearchedConversation, clock: Clock): Sheet =>
  openSheet(document, {
    id: 'chatSearch',
    label: 'chatSearchTitle',
    focus: 'input',
    view(sheet) {
      const search = searchConversation(room.chat, sheet.redraw);
      sheet.onClose(search.close);
      sheet.dialog.addEventListener('keydown', moveAmongHits);
      const choose = (hit: SearchHit) => {
        sheet.close({ returnFocus: false });
        room.leadTo(hit);
      };
      return () => <Search room={room} search={search} nowMs={clock.nowMs()} choose={choose} close={sheet.close} />;
    },
  });

type SearchProps = {
  readonly room: SearchedConversation;
  readonly search: ConversationSearch;
  readonly nowMs: number;
  choose(hit: SearchHit): void;
  close(): void;
};

function Search({ room, search, nowMs, choose, close }: SearchProps) {
  const { hits, state, since } = search.picture;
  const label = room.labels();
  return (
    <SheetPage id="chatSearchTitle" title="Search in room" close={close}>
      <input
        type="search"
        aria-label={`Search in ${room.title}`}
        placeholder="Words in a message or file name"
        autocomplete="off"
        dir="auto"
        onInput={({ currentTarget }) => search.ask(currentTarget.value)}
      />
      <ol class="search-hits">
        {hits.map((hit) => (
          <li key={hit.key}>
            <Hit hit={hit} reader={room} label={label} nowMs={nowMs} choose={choose} />
          </li>
        ))}
      </ol>
      <div class="search-foot">
        <p class="hint" role="status">
          {statusText(search.picture)}
          {/* the day changes many times while a person listens */}
          {state === 'loading' && since !== null && <span aria-hidden="true"> Back to {formatDate(since)}.</span>}
        </p>
        {state === 'loading' && (
          <button type="button" onClick={search.stop}>
            Stop
          </button>
        )}
        {(state === 'paused' || state === 'partial' || state === 'failed') && (
          <button type="button" onClick={search.goOn}>
            {state === 'paused' ? 'Search further back' : 'Try again'}
          </button>
        )}
      </div>
    </SheetPage>
  );
}

type HitProps = Pick<SearchProps, 'nowMs' | 'choose'> & {
  readonly hit: SearchHit;
  readonly reader: Oneself;
  readonly label: PersonLabel;
};

function Hit({ hit, reader, label, nowMs, choose }: HitProps) {
  const { message, excerpt } = hit;
  const { participant, name, sentAt } = message;
  const isOwn = isOneself(reader, participant);
  return (
    <button type="button" onClick={() => choose(hit)}>
      <span class="search-who">
        <strong dir="auto">{label(participant, name) + (isOwn ? ' (you)' : '')}</strong>
        <time dateTime={new Date(sentAt * 1000).toISOString()} title={formatFullTime(sentAt)}>
          {formatExactTime(sentAt, nowMs)}
        </time>
      </span>
      <span class="search-words" dir="auto">
        {excerpt.map(({ text, isFound }) => {
          const words = <EmojiText text={text} />;
          return isFound ? <mark>{words}</mark> : words;
        })}
      </span>
    </button>
  );
}

function statusText({ hits, state, since }: SearchPicture): string {
  const count = hits.length === 1 ? '1 message' : `${hits.length} messages`;
  const found = hits.length === 0 ? 'Nothing found' : count;
  if (state === 'idle') return '';
  if (state === 'loading') return hits.length > 0 ? `${count}. Searching older messages…` : 'Searching older messages…';
  const reach = since === null ? 'so far' : `since ${formatDate(since)}`;
  if (state === 'paused') return `${found} ${reach}.`;
  if (state === 'full') return `The newest ${count}. More words find fewer.`;
  if (state === 'partial') return `${found}. A relay of this room didn’t answer, and may have more.`;
  if (state === 'failed') return `${found} ${reach}. Older messages could not be searched.`;
  return `${found}.`;
}

/** With the arrow keys from the words to what they find, and back. */
function moveAmongHits(event: KeyboardEvent): void {
  const { key, target, currentTarget } = event;
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return;
  const stops = [...(currentTarget as HTMLElement).querySelectorAll<HTMLElement>('input, .search-hits button')];
  const at = stops.indexOf(target as HTMLElement);
  const next = at < 0 ? undefined : stops[at + (key === 'ArrowDown' ? 1 : -1)];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
