import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { messagePlainText } from '../text/message-words.ts';
import type { MessageRow } from './log-model.ts';

const LONGEST_TEXT = 80;
/** The same words are read out again only when the element was empty in between. */
const EMPTY_MS = 50;

/** Reads out what others write while the conversation is open: never what stood there before, or older pages. */
export function createArrivals(element: HTMLElement, clock: Clock) {
  let newest = nowSeconds(clock);
  let known = new Set<string>();
  let waiting: readonly string[] = [];
  let stop = () => {};

  function read(): void {
    element.textContent = waiting.join('; ');
    waiting = [];
  }

  return {
    announce(rows: readonly MessageRow[]): void {
      const fresh = rows.filter(({ key, sentAt }) => sentAt >= newest && !known.has(key));
      known = new Set(rows.map(({ key }) => key));
      newest = Math.max(newest, ...fresh.map(({ sentAt }) => sentAt));
      const heard = fresh.filter(({ mine, retracted }) => !mine && !retracted).map(inWords);
      if (heard.length === 0) return;
      waiting = [...waiting, ...heard];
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

const inWords = ({ name, text }: MessageRow) =>
  `${name}: ${[...messagePlainText(text).replace(/\s+/gu, ' ').trim()].slice(0, LONGEST_TEXT).join('')}`;
