import type { DailyQuestion, WholeSpans } from '../../../lib/chat/archive-port.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';

/** Relays count questions, and those of a hundred rooms at once would end in a pause. */
const BETWEEN_MS = 15_000;
const DAY_SECONDS = 24 * 60 * 60;

/** Each conversation of the page has its turn once a day, the one first that has waited longest. */
export function createDailyQuestions(clock: Clock): WholeSpans['askDaily'] {
  const conversations = new Set<DailyQuestion>();
  let stopTimer = () => {};
  let isAsking = false;

  function goOn(): void {
    stopTimer();
    if (conversations.size > 0 && !isAsking) stopTimer = clock.later(() => void askNext(), BETWEEN_MS);
  }

  async function askNext(): Promise<void> {
    isAsking = true;
    let next: DailyQuestion | null = null;
    let longestAgo = nowSeconds(clock) - DAY_SECONDS;
    for (const each of conversations) {
      // a date that lies ahead is that of a wrong clock
      const askedAt = each.askedAt !== null && each.askedAt > nowSeconds(clock) ? 0 : each.askedAt;
      if (askedAt !== null && askedAt <= longestAgo) [next, longestAgo] = [each, askedAt];
    }
    await next?.ask().catch((error) => console.warn('A conversation could not be asked for as a whole:', error));
    isAsking = false;
    goOn();
  }

  return (conversation) => {
    conversations.add(conversation);
    if (conversations.size === 1) goOn();
    return () => {
      conversations.delete(conversation);
      if (conversations.size === 0) goOn();
    };
  };
}
