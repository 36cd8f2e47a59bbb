/*
 * Feeds new messages of others to an element as text, for a screen reader to speak. Each call of
 * `announce` picks the entries not met in the call before, queues their words and empties the
 * element; a short timer then writes the queue in one go. `close` cancels that timer and clears
 * the element.
 */
import { type ConversationEntry, entriesSince } from '../../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { isOneself } from '../oneself.ts';
import { messagePlainText } from '../text/message-words.ts';
import type { LogReader } from './log-model.ts';
import type { PersonLabel } from './person-label.ts';

const LONGEST_TEXT = 80;
/** The same words are read out again only when the element was empty in between. */
const EMPTY_MS = 50;

/** Reads out what others write while the conversation is open: never what stood there before, or older pages. */
export function createArrivals(element: HTMLElement, clock: Clock) {
  let newest = nowSeconds(clock);
  // Keys found by the latest call. An entry that entriesSince returns again is thereby not
  // announced twice.
  let known = new Set<string>();
  let waiting: readonly string[] = [];
  let stop = () => {};

  function read(): void {
    element.textContent = waiting.join('; ');
    waiting = [];
  }

  return {
    announce(messages: readonly ChatMessage[], reader: Pick<LogReader, 'participant' | 'guest' | 'label'>): void {
      const recent = entriesSince(messages, newest);
      const fresh = recent.filter(({ key }) => !known.has(key));
      known = new Set(recent.map(({ key }) => key));
      // Moves on past own and retracted entries too, as these are filtered out afterwards. With
      // nothing fresh it stays where it was.
      newest = fresh.at(-1)?.original.sentAt ?? newest;
      const heard = fresh.filter(({ original, retracted }) => !isOneself(reader, original.participant) && !retracted);
      if (heard.length === 0) return;
      // Adds to what is still unread: a message 30 ms after another restarts the wait, and both
      // are read out together, joined by a semicolon.
      waiting = [...waiting, ...heard.map((entry) => inWords(entry, reader.label))];
      element.textContent = '';
      stop();
      stop = clock.later(read, EMPTY_MS);
    },
    close(): void {
      stop();
      element.textContent = '';
    },
  };
}

const inWords = ({ original, shown }: ConversationEntry, label: PersonLabel) => {
  const words = messagePlainText(shown.text).replace(/\s+/gu, ' ').trim();
  // Spreading splits by code point, so the cut at 80 never halves a surrogate pair. The name does
  // not count towards the limit.
  return `${label(original.participant, original.name)}: ${[...words].slice(0, LONGEST_TEXT).join('')}`;
};
