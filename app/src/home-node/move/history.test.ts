import { expect, test } from 'vitest';
import { descriptorOf, key, pubkey, T } from '../../../../lib/home-node/home-node-fixture.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { type HistoryNeeds, transferNodeHistory } from './history.ts';
import { createPartCollector, splitNodeMigration } from './parts.ts';

const said = (content: string, tags: string[][] = []) =>
  signEvent({ kind: 1460, created_at: T, tags, content }, key(2));
const words = Array.from({ length: 70 }, (_, index) => said(`Word ${index}`));

/** What the node does with an event that it is given. */
function nodeThat(keeps: (event: NostrEvent) => NostrEvent | null) {
  const held = new Map<string, NostrEvent>();
  const sent: string[] = [];
  const target = {
    describe: () => [{ url: 'wss://node.example/events', read: true, write: true }],
    async publish(event) {
      sent.push(event.id);
      const kept = keeps(event);
      if (kept) held.set(event.id, kept);
      return { relay: '' } as never;
    },
    query: async (_url, [filter]) => ({
      events: (filter?.ids ?? []).flatMap((id) => held.get(id) ?? []),
      complete: true,
    }),
  } satisfies HistoryNeeds['target'];
  const transfer = (events: readonly NostrEvent[]) =>
    transferNodeHistory({ events, target, clock: createFakeClock(), signal: new AbortController().signal });
  return { sent, transfer };
}

test('a history moves whole, and what is there already is not sent again', async () => {
  const { sent, transfer } = nodeThat((event) => event);
  const over = said('Gone by now', [['expiration', String(T - 1)]]);
  expect(await transfer([...words.slice(0, 40), over])).toBe(40);
  expect(await transfer([...words, ...words])).toBe(70);
  expect(sent.toSorted()).toEqual(words.map(({ id }) => id).toSorted());
});

test.each<[string, Parameters<typeof nodeThat>[0], string]>([
  ['loses', (event) => (event === words[50] ? null : event), 'Node did not retain original history'],
  ['alters', (event) => ({ ...event, sig: '00'.repeat(64) }), 'Node changed original history'],
])('a node that %s something stops the move', async (_what, keeps, problem) => {
  await expect(nodeThat(keeps).transfer(words)).rejects.toThrow(problem);
});

test('a descriptor with listed people travels in parts, from several people at once', () => {
  const policy = { tier: 'open', members: [pubkey(4), pubkey(3)] };
  const { event } = descriptorOf({ existing: { destruct: false, policy } });
  const parts = splitNodeMigration(event);
  expect(event.id).toBe('5a8239ac7631251d666b2bf597b4c03b4f464c9965953e7f3e661270ad30fd99');
  expect(parts.map(({ data }) => data.length)).toEqual([1024, 195]);

  const { push } = createPartCollector();
  const [first, last] = parts as [(typeof parts)[0], (typeof parts)[0]];
  expect([push(last, pubkey(2), T), push({ ...first, data: last.data }, pubkey(2), T)]).toEqual([null, null]);
  // somebody else sends nonsense under the same name
  expect([push({ ...first, data: 'A'.repeat(1024) }, pubkey(9), T), push(last, pubkey(9), T)]).toEqual([null, null]);
  expect(push(first, pubkey(2), T)).toEqual(event);
  expect([push(first, pubkey(2), T), push(last, pubkey(2), T)]).toEqual([null, null]);
});
