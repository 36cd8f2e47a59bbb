import { expect, test } from 'vitest';
import type { NostrEvent } from './event.ts';
import { type PagesNeeds, readPages } from './read-pages.ts';

const eventAt = (created_at: number, index: number): NostrEvent => ({
  id: `${index}`,
  created_at,
  pubkey: '',
  kind: 1,
  tags: [],
  content: '',
  sig: '',
});

/** Reads a relay that has events of these seconds and returns three at a time in any order, until a page is empty. */
async function read(seconds: readonly number[], needs: Partial<PagesNeeds> = {}) {
  const events = seconds.map(eventAt).sort((a, b) => b.created_at - a.created_at);
  const asked: (number | undefined)[] = [];
  const found = new Set<string>();
  const pages = readPages({
    async ask({ until }) {
      asked.push(until);
      const page = events.filter(({ created_at }) => created_at <= (until ?? created_at)).slice(0, 3);
      return { events: page.reverse(), complete: true };
    },
    isEnough: (count) => count === 10,
    ...needs,
  });
  for await (const page of pages) {
    for (const { id } of page.events) found.add(id);
    if (page.events.length === 0) break;
  }
  return { asked, found: found.size };
}

test.each([
  {
    what: 'that share a second at the edge of a page',
    seconds: [9, 8, 7, 7, 5],
    asked: [undefined, 7, 5, 4],
    found: 5,
  },
  { what: 'up to a date', seconds: [9, 8, 7, 7, 5], needs: { until: 8 }, asked: [8, 7, 5, 4], found: 4 },
  {
    what: 'behind a second that fills more than a page',
    seconds: [9, 7, 7, 7, 7, 5],
    asked: [undefined, 7, 6, 5, 4],
    found: 5,
  },
  {
    what: 'as far as it is wanted',
    seconds: [9, 8, 7, 6, 5],
    needs: { isEnough: (count: number) => count === 2 },
    asked: [undefined, 7],
    found: 5,
  },
])('events are found $what', async ({ seconds, needs, asked, found }) => {
  expect(await read(seconds, needs)).toEqual({ asked, found });
});

test('with `repeatsSeconds`, a second is requested again while it gives new events', async () => {
  const answers = [['a', 'b'], ['b', 'c'], ['a', 'c'], []];
  const asked: (number | undefined)[] = [];
  const news: boolean[] = [];
  const pages = readPages({
    async ask({ until }) {
      asked.push(until);
      return { events: (answers[asked.length - 1] ?? []).map((id) => ({ ...eventAt(7, 0), id })), complete: true };
    },
    isEnough: (count) => count === answers.length,
    repeatsSeconds: true,
  });
  for await (const { hasNew } of pages) news.push(hasNew);
  expect([asked, news]).toEqual([
    [undefined, 7, 7, 6],
    [true, true, false, false],
  ]);
});
