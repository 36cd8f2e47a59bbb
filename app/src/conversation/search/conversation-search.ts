import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { buildConversation, type ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { escapePattern } from '../../../../lib/chat/escape-pattern.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { beginningOf, messagePlainText } from '../text/message-words.ts';

/** A message that holds every word that was asked for. */
export type SearchHit = {
  /** Its `messageKey`. */
  readonly key: string;
  readonly message: ChatMessage;
  /** Its words around the first one that was found. */
  readonly excerpt: readonly ExcerptRun[];
};

export type ExcerptRun = { readonly text: string; readonly isFound: boolean };

export type SearchPicture = {
  readonly query: string;
  /** Newest first. */
  readonly hits: readonly SearchHit[];
  readonly state: SearchState;
};

/**
 * - `idle`: nothing is asked for
 * - `loading`: relays are asked for older messages
 * - `paused`: there may be more further back
 * - `full`: more were found than are shown
 * - `done`: everything that relays keep has been searched
 * - `failed`: older messages could not be had
 */
export type SearchState = 'idle' | 'loading' | 'paused' | 'full' | 'done' | 'failed';

export interface ConversationSearch {
  readonly picture: SearchPicture;
  ask(query: string): void;
  /** Goes further back than it does by itself. */
  goOn(): void;
  close(): void;
}

const MOST_HITS = 50;
/** All that is loaded stays in the log behind, so a rare word must not bring in years by itself. */
const PAGES_AT_ONCE = 10;
const BEFORE_HIT = 40;
const LONGEST_EXCERPT = 200;

/** Searches what the log holds at once, and then what relays still give. `onChange` is told each step. */
export function searchConversation(
  chat: Pick<ConversationLog, 'messages' | 'onChange' | 'hasOlder' | 'loadOlder'>,
  onChange: () => void,
): ConversationSearch {
  let picture: SearchPicture = { query: '', hits: [], state: 'idle' };
  let pagesLeft = 0;
  let isLoading = false;
  let isClosed = false;

  function show(change: Partial<SearchPicture>): void {
    picture = { ...picture, ...change };
    if (!isClosed) onChange();
  }

  const find = () => show({ hits: findMessages(chat.messages(), picture.query) });

  function stateNow(): SearchState {
    if (picture.query.trim() === '') return 'idle';
    if (picture.hits.length >= MOST_HITS) return 'full';
    if (!chat.hasOlder) return 'done';
    return pagesLeft > 0 ? 'loading' : 'paused';
  }

  async function goBack(): Promise<void> {
    if (isLoading) return;
    isLoading = true;
    try {
      while (!isClosed && stateNow() === 'loading') {
        pagesLeft--;
        await chat.loadOlder();
        find();
      }
      show({ state: stateNow() });
    } catch (error) {
      console.warn('Older messages could not be searched:', error);
      show({ state: 'failed' });
    } finally {
      isLoading = false;
    }
  }

  function begin(): void {
    pagesLeft = PAGES_AT_ONCE;
    find();
    show({ state: stateNow() });
    void goBack();
  }

  const stopListening = chat.onChange(find);
  return {
    get picture() {
      return picture;
    },
    ask(query) {
      picture = { ...picture, query, state: 'idle' };
      begin();
    },
    goOn: begin,
    close() {
      isClosed = true;
      stopListening();
    },
  };
}

/** Every word counts, in any case and in any order. The messages come in order of time. */
export function findMessages(messages: readonly ChatMessage[], query: string): readonly SearchHit[] {
  const words = query.normalize('NFC').split(/\s+/u).filter(Boolean).map(escapePattern);
  if (words.length === 0) return [];
  const patterns = words.map((word) => new RegExp(word, 'iu'));
  const any = new RegExp(words.join('|'), 'giu');
  const { entryOf } = buildConversation(messages);
  const hits: SearchHit[] = [];
  for (const message of messages.toReversed()) {
    const entry = entryOf(message);
    if (!entry || entry.retracted) continue;
    const text = wordsOf(entry);
    if (!patterns.every((pattern) => pattern.test(text))) continue;
    hits.push({ key: entry.key, message, excerpt: excerptOf(text, any) });
    if (hits.length === MOST_HITS) break;
  }
  return hits;
}

function wordsOf({ shown }: ConversationEntry): string {
  const files = (shown.attachments ?? []).flatMap(({ name }) => name ?? []);
  const text = [messagePlainText(shown.text), ...files].join(' · ');
  return text.normalize('NFC').replace(/\s+/gu, ' ').trim();
}

/** Begins a little before what the pattern finds first. */
export function excerptOf(text: string, pattern: RegExp): readonly ExcerptRun[] {
  const first = text.search(pattern);
  const space = first <= BEFORE_HIT ? -1 : text.indexOf(' ', first - BEFORE_HIT);
  const from = first <= BEFORE_HIT ? 0 : space >= 0 && space < first ? space + 1 : first;
  const part = beginningOf(text.slice(from), LONGEST_EXCERPT);
  const runs: ExcerptRun[] = from > 0 ? [{ text: '…', isFound: false }] : [];
  let at = 0;
  for (const { index, 0: found } of part.matchAll(pattern)) {
    runs.push({ text: part.slice(at, index), isFound: false }, { text: found, isFound: true });
    at = index + found.length;
  }
  runs.push({ text: part.slice(at) + (from + part.length < text.length ? '…' : ''), isFound: false });
  return runs.filter((run) => run.text !== '');
}
