import { createHistoryIndex } from '../app/src/history/history-index.ts';
import { createHistoryIndexStore } from '../app/src/history/index-store.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { systemClock } from '../lib/flow/clock.ts';

const WORDS = 'bring the red kettle to the garden when it rains and tell Ben that nobody has seen his bicycle'.split(
  ' ',
);
/** Of one message. */
const LENGTH = 40;
const AT_ONCE = 500;

/** Of the last search beside a `filter` over the same texts, in milliseconds. `longest`: so long the page stood still meanwhile. */
async function searchHistory(count: number) {
  const name = toHex(randomBytes(8));
  const open = () => createHistoryIndex({ clock: systemClock, store: createHistoryIndexStore(async () => name) });
  const texts = Array.from({ length: count }, (_, at) =>
    Array.from({ length: LENGTH }, (_, word) => WORDS[(at * 7 + word * (1 + (at % 5))) % WORDS.length]).join(' '),
  );
  const filled = open();
  for (let at = 0; at < count; at += AT_ONCE) {
    const some = texts.slice(at, at + AT_ONCE);
    await filled.add(some.map((text, index) => ({ id: toHex(randomBytes(32)), sentAt: at + index, text })));
  }
  let longest = 0;
  const watch = new PerformanceObserver((list) => {
    longest = Math.max(longest, ...list.getEntries().map(({ duration }) => duration));
  });
  watch.observe({ type: 'longtask' });
  const index = open();
  /** Repeats work that is too short for the page's clock, which moves in steps of 0.1 ms. */
  const timed = async (work: () => unknown) => {
    const begin = performance.now();
    for (let runs = 1; ; runs++) {
      await work();
      const passed = performance.now() - begin;
      if (passed > 1) return passed / runs;
    }
  };
  const first = await timed(() => index.search('nothing of this'));
  const second = await timed(() => index.search('nothing of that'));
  const bare = await timed(() => texts.filter((text) => text.toLocaleLowerCase().includes('nothing of that')));
  await new Promise((resolve) => setTimeout(resolve, 100));
  watch.disconnect();
  return { first, second, bare, longest };
}

Object.assign(globalThis, { searchHistory });
