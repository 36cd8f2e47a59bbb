import { describe, expect, test } from 'vitest';
import * as Y from 'yjs';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import { mergeEdits } from './batches.ts';
import { addColumn, createSending } from './send-fixture.ts';
import { writeEdits } from './signing-fixture.ts';

describe('edits that wait travel together', () => {
  test('up to sixteen client ids, and as much as relays take', () => {
    const many = mergeEdits(writeEdits(Array(17).fill('x'), (index) => 16 - index));
    expect(many.edits).toHaveLength(16);
    expect(many.k).toEqual(Array.from({ length: 16 }, (_, index) => index + 1));

    const half = 'x'.repeat(MAX_UPDATE_BYTES / 2 - 100);
    expect(mergeEdits(writeEdits([half, half, half])).edits).toHaveLength(2);
    expect(() => mergeEdits(writeEdits([half.repeat(3)]))).toThrow('too large to share');
  });

  test('a long outbox gives the same bytes as one merge of all', () => {
    const edits = writeEdits(Array(2_600).fill('x'), (index) => Math.floor(index / 1_000));
    expect(mergeEdits(edits).bytes).toEqual(Y.mergeUpdates(edits.map(({ bytes }) => bytes)));
  });

  test('edits with a gap between them do not, as no device would take that', () => {
    const [first, , third] = writeEdits(['a', 'b', 'c']);
    expect(mergeEdits([first, third] as never).edits).toEqual([first]);
  });
});

test('a device sends under thirty-two client ids in one epoch, and says so before it signs another', async () => {
  const { open, start, rows, statuses, until } = await createSending();
  const countedIdsByEpoch = { 0: Array.from({ length: 32 }, (_, index) => index + 1) };
  const counters = (await rows((all) => all.get('counters'))) as BoardCounters;
  await rows((all) => all.put('counters', { ...counters, countedIdsByEpoch, lastIdByEpoch: { 0: 32 } }));
  const session = await open();
  await addColumn(session, 'one');
  start(session);
  await until(() => statuses.at(-1)?.state === 'held');
  expect(statuses.at(-1)).toMatchObject({ error: { name: 'IdBudgetSpentError', k: 0 } });
  expect(await rows((all) => all.all('batches'))).toEqual([]);
});
