/*
 * Fills the cache past its limits and reads back what is left. Reading a stream also marks it as
 * used, so the order of the `of` calls matters. Sizes are chosen so that one more event tips the
 * total over the limit.
 */
import { expect, test } from 'vitest';
import type { KeptEvent } from '../../../lib/chat/archive-port.ts';
import { createSessionCache } from './session-cache.ts';

/** Nobody looks at anything but its time, its id and its size. */
function kept(at: number, content = ''): KeptEvent {
  const id = String(at).padStart(64, '0');
  return { event: { id, pubkey: '', created_at: at, kind: 1460, tags: [], content, sig: '' } };
}

const times = (events: readonly KeptEvent[]) => events.map(({ event }) => event.created_at).sort((a, b) => a - b);

test('it holds the newest 500 of a stream, and the 64 streams that were used last', () => {
  const cache = createSessionCache();
  // Goes from newest to oldest: once 500 are held, each further event is itself the oldest and
  // leaves at once, so 600 to 101 stay.
  for (let at = 600; at > 0; at--) cache.add('old', kept(at));
  expect(times(cache.of('old'))).toEqual(Array.from({ length: 500 }, (_, index) => 101 + index));

  for (let stream = 0; stream < 63; stream++) cache.add(`${stream}`, kept(stream));
  // Without this read `old` would be the least recently used, and it would go instead of `0`.
  cache.of('old');
  cache.add('new', kept(1));
  expect(['old', '0', '1', 'new'].map((stream) => cache.of(stream).length)).toEqual([500, 0, 1, 1]);
});

test('it never holds more than 8 MiB: other streams go first, then what is oldest', () => {
  const cache = createSessionCache();
  // An `ä` takes two bytes in UTF-8, so 500,000 of them make one million bytes.
  const megabytes = (count: number) => 'ä'.repeat(count * 500_000);
  cache.add('a', kept(1, megabytes(3)));
  cache.add('b', kept(1, megabytes(3)));
  cache.add('b', kept(2, megabytes(1)));
  // takes the place of the same event, and is not counted twice
  cache.add('b', kept(1, megabytes(3)));
  expect(['a', 'b'].map((stream) => cache.of(stream).length)).toEqual([1, 2]);

  cache.add('b', kept(3, megabytes(3)));
  expect([cache.of('a'), times(cache.of('b'))]).toEqual([[], [1, 2, 3]]);
  // 3 + 1 + 3 million bytes are held and 3 more do not fit, so event 1 goes. Event 5 is too large
  // by itself and displaces nothing.
  cache.add('b', kept(4, megabytes(3)));
  cache.add('b', kept(5, megabytes(9)));
  expect(times(cache.of('b'))).toEqual([2, 3, 4]);

  cache.forget('b');
  cache.add('a', kept(1, megabytes(4)));
  cache.add('b', kept(1, megabytes(4)));
  expect(['a', 'b'].map((stream) => cache.of(stream).length)).toEqual([1, 1]);
});
