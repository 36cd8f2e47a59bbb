import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import { escapePattern } from '../../../../lib/chat/escape-pattern.ts';
import { type ChatMessage, messageKey, refOf } from '../../../../lib/chat/message.ts';
import { correctedKey } from '../../../../lib/chat/message-links.ts';
import type { PastPage } from '../../../../lib/chat/past-messages.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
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
  /** Everything since then has been searched. Null before the search has gone further back than the log. */
  readonly since: Seconds | null;
};

/**
 * - `idle`: nothing is asked for
 * - `loading`: older messages are searched
 * - `paused`: there may be more further back
 * - `full`: more were found than are shown
 * - `done`: everything that this device and relays keep has been searched
 * - `partial`: everything has been searched, but for what a relay keeps that did not answer
 * - `failed`: older messages could not be had
 */
export type SearchState = 'idle' | 'loading' | 'paused' | 'full' | 'done' | 'partial' | 'failed';

export interface ConversationSearch {
  readonly picture: SearchPicture;
  ask(query: string): void;
  /** Goes further back, until something more is found. */
  goOn(): void;
  stop(): void;
  close(): void;
}

const MOST_HITS = 50;
const BEFORE_HIT = 40;
const LONGEST_EXCERPT = 200;

/**
 * Searches what the log holds at once, then all that this device keeps, and then what relays still have, until something is
 * found. `onChange` is told each step.
 */
export function searchConversation(
  chat: Pick<ConversationLog, 'messages' | 'onChange' | 'readPast'>,
  onChange: () => void,
): ConversationSearch {
  let picture: SearchPicture = { query: '', hits: [], state: 'idle', since: null };
  /** Those messages from before the log that may matter for what is found. */
  let past: readonly ChatMessage[] = [];
  /** Where the next page begins: undefined at the log, null when there is nothing older. */
  let next: Seconds | null | undefined;
  /** Where the first page begins that may lack messages, because a relay was away. Trying again goes back to it. */
  let gap: { readonly from: Seconds | null | undefined } | null = null;
  let isReading = false;
  /** Relays are asked until there are more hits than these. */
  let found = 0;
  /** Each search, and each stop, ends what was read before. */
  let turn = 0;

  function show(change: Partial<SearchPicture>): void {
    picture = { ...picture, ...change };
    onChange();
  }

  function find(): void {
    const messages = chat.messages();
    const held = new Set(messages.map(keyOf));
    show({ hits: findMessages([...past.filter((message) => !held.has(keyOf(message))), ...messages], picture.query) });
  }

  function take({ messages, since, mayLackSome, next: from }: PastPage): void {
    if (mayLackSome) gap ??= { from: next };
    const isWanted = wantedFor(picture.query, [...past, ...messages, ...chat.messages()]);
    const known = new Set(past.map(keyOf));
    past = [...messages.filter((message) => isWanted(message) && !known.has(keyOf(message))), ...past];
    next = from;
    if (!gap) picture = { ...picture, since };
    find();
  }

  function endOf(): SearchState | null {
    if (picture.query.trim() === '') return 'idle';
    if (picture.hits.length >= MOST_HITS) return 'full';
    if (next !== null) return null;
    return gap ? 'partial' : 'done';
  }

  async function goBack(): Promise<void> {
    const own = ++turn;
    const end = endOf();
    show({ state: end ?? 'loading' });
    // an overtaken search ends with its page, and then begins the newest one
    if (end || isReading) return;
    isReading = true;
    try {
      while (own === turn && picture.state === 'loading' && next !== null) {
        const page = await chat.readPast(next);
        if (own !== turn) break;
        take(page);
        const isEnough = !page.isKept && picture.hits.length > found;
        show({ state: endOf() ?? (isEnough ? 'paused' : 'loading') });
      }
    } catch (error) {
      console.warn('Older messages could not be searched:', error);
      if (own === turn) show({ state: 'failed' });
    } finally {
      isReading = false;
    }
    if (own !== turn && picture.state === 'loading') void goBack();
  }

  const stopListening = chat.onChange(find);
  return {
    get picture() {
      return picture;
    },
    ask(query) {
      past = [];
      next = undefined;
      gap = null;
      picture = { query, hits: [], state: 'idle', since: null };
      found = 0;
      find();
      void goBack();
    },
    goOn() {
      if (gap && (picture.state === 'partial' || picture.state === 'failed')) {
        next = gap.from;
        gap = null;
      }
      found = picture.hits.length;
      void goBack();
    },
    stop() {
      turn++;
      show({ state: 'paused' });
    },
    close() {
      turn++;
      picture = { ...picture, state: 'idle' };
      stopListening();
    },
  };
}

const keyOf = (message: ChatMessage) => messageKey(refOf(message));

/**
 * Tells which older messages to remember: those with one of the words, and those that change others or are changed by one of
 * `all`.
 */
function wantedFor(query: string, all: readonly ChatMessage[]): (message: ChatMessage) => boolean {
  const pattern = new RegExp(wordsIn(query).join('|'), 'iu');
  const changed = new Set(all.filter(({ replaces }) => replaces !== undefined).map(correctedKey));
  return (message) =>
    message.replaces !== undefined ||
    message.retracts !== undefined ||
    changed.has(keyOf(message)) ||
    pattern.test(textOf(message));
}

const wordsIn = (query: string) => query.normalize('NFC').split(/\s+/u).filter(Boolean).map(escapePattern);

/** Every word counts, in any case and in any order. The messages come in order of time. */
export function findMessages(messages: readonly ChatMessage[], query: string): readonly SearchHit[] {
  const words = wordsIn(query);
  if (words.length === 0) return [];
  const patterns = words.map((word) => new RegExp(word, 'iu'));
  const any = new RegExp(words.join('|'), 'giu');
  const { entryOf } = buildConversation(messages);
  const hits: SearchHit[] = [];
  for (const message of messages.toReversed()) {
    const entry = entryOf(message);
    if (!entry || entry.retracted) continue;
    const text = textOf(entry.shown);
    if (!patterns.every((pattern) => pattern.test(text))) continue;
    hits.push({ key: entry.key, message, excerpt: excerptOf(text, any) });
    if (hits.length === MOST_HITS) break;
  }
  return hits;
}

function textOf({ text, attachments = [] }: ChatMessage): string {
  const files = attachments.flatMap(({ name }) => name ?? []);
  return [messagePlainText(text), ...files].join(' · ').normalize('NFC').replace(/\s+/gu, ' ').trim();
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
