import type { Clock } from '../../../../lib/flow/clock.ts';
import { beginningOf, messagePlainText } from '../../conversation/text/message-words.ts';
import type { InboxThread } from '../inbox/threads.ts';
import type { WrittenMessage } from '../write/written-message.ts';

const LONGEST_TEXT = 100;
/** The same words are read out again only when the element was empty in between. */
const EMPTY_MS = 50;

/** Reads out what comes into the thread on screen: never what stood there before. */
export function createThreadNews(element: HTMLElement, clock: Clock) {
  let peer: string | null = null;
  let known = new Set<string>();
  let waiting: string[] = [];
  let stop = () => {};

  return (name: string, thread: Pick<InboxThread, 'peer' | 'messages'>, written: readonly WrittenMessage[]): void => {
    const news = new Map(
      thread.messages
        .filter(({ author }) => author === thread.peer)
        .map(({ id, text }) => [id, `${name}: ${beginningOf(messagePlainText(text), LONGEST_TEXT)}`]),
    );
    for (const { id, phase, status } of written) if (phase === 'not-sent') news.set(id, `Not sent. ${status}`);
    const fresh = thread.peer === peer ? [...news].filter(([id]) => !known.has(id)) : [];
    [peer, known] = [thread.peer, new Set(news.keys())];
    if (fresh.length === 0) return;
    waiting.push(...fresh.map(([, words]) => words));
    element.textContent = '';
    stop();
    stop = clock.later(() => {
      element.textContent = waiting.join('; ');
      waiting = [];
    }, EMPTY_MS);
  };
}
