/*
 * Checks what a deletion from the search results does when the box cannot be told. Each test
 * starts with one indexed item and saved progress for one box, searches for the item and then
 * removes it. The outcome is read from three places: the index, the untold ids in the saved
 * progress, and the status shown to the person.
 */
import { expect, test, vi } from 'vitest';
import { createLife } from '../../../lib/flow/life.ts';
import { NoRelayReachedError } from '../../../lib/nostr/relay-publisher.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { MigrationBox } from '../people/boxes/migration-boxes.ts';
import { createMemoryRecords } from '../people/inbox/inbox-fixture.ts';
import { BoxSilentError } from './box-line.ts';
import { createHistoryIndex, type HistoryDocument } from './history-index.ts';
import { createHistoryIndexStore } from './index-store.ts';
import { loadRecoveryProgress, newProgress, saveRecoveryProgress } from './progress.ts';
import { createHistorySearch } from './search.ts';

const [ANN, BEN, BOX, NOTE] = ['a', 'b', '1', '2'].map((digit) => digit.repeat(64)) as [string, string, string, string];

/** Ann has brought one message home, to a box that does not answer any more, or is not known any more. */
async function setUp(name: string, box: Partial<MigrationBox> | null, { agrees = true, failure = new Error() } = {}) {
  const clock = createFakeClock();
  const index = createHistoryIndex({ clock, store: createHistoryIndexStore(async () => name) });
  const item: HistoryDocument = { id: NOTE, sentAt: 1, text: 'Under the rose', participant: BEN };
  await index.add([item]);
  const records = createMemoryRecords();
  // The saved progress is where an untold deletion is noted. In the case without a known box it is
  // also the only trace of which box that was.
  await saveRecoveryProgress(records, newProgress(ANN, BOX));
  // With agrees set to false only a question with "alone" in its title is declined; others still
  // get a yes.
  const confirm = vi.fn(async ({ title }: { title: string }) => agrees || !title.includes('alone'));
  const search = createHistorySearch(createLife(), {
    account: ANN,
    clock,
    index,
    records,
    lockIfFree: async (_name, work) => work(),
    dialogs: { confirmInRoom: (_owner, question) => confirm(question) },
    boxes: () => [],
    // The line opens without trouble, and the failure comes only with the first question put to
    // it.
    openBox: async () => ({ answers: new Set(), ask: () => Promise.reject(failure), read: vi.fn(), close() {} }),
    recovery: { box: box as MigrationBox | null },
    isBlocked: () => false,
    deletePublicly: async () => null,
  });
  // The capitals show that case does not matter. The search also fills the results, from which the
  // removal must later take the item.
  await search.search('ROSE');
  expect(search.results).toEqual([item]);
  return { index, search, item, untold: async () => (await loadRecoveryProgress(records, ANN, BOX)).untold };
}

test.each([
  ['is silent', { node: BOX }, new BoxSilentError()],
  ['no relay leads to', { node: BOX }, new NoRelayReachedError('offline')],
  ['was never heard of again', null, undefined],
])('a box that %s does not keep the person from deleting here, and hears of it later', async (name, box, failure) => {
  // Without a failure in the table, undefined is passed on and setUp falls back to a plain Error.
  // The name serves as store name too, so each case has its own index.
  const { index, search, item, untold } = await setUp(name, box, failure && { failure });
  await search.remove(item);
  // The item is gone here at once, while its id stays noted so that a later run can tell the box.
  expect([await index.count(), search.results, await untold()]).toEqual([0, [], [NOTE]]);
  expect(search.status).toContain('may still hold it');
});

test('nothing goes when the person would rather wait for the box', async () => {
  const { index, search, item, untold } = await setUp('waits', null, { agrees: false });
  await search.remove(item);
  // Declining leaves both sides as they were: the item is still indexed, and no id waits to be
  // told.
  expect([await index.count(), await untold(), search.status]).toEqual([1, [], 'Nothing was deleted.']);
});
