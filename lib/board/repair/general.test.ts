import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { createOther, createReceiving, RELAY } from '../receive/receive-fixture.ts';
import { mergeEdits } from '../send/batches.ts';
import type { SignedPart } from '../store/sent-rows.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { retireDeliveredBatch, stageBatch, stageVariant } from './general-batches.ts';
import { installValidatedSnapshot, type ValidatedSnapshot } from './install-snapshot.ts';

const part = (eventId: string, returnedBy: readonly string[] = []): SignedPart => ({
  eventId,
  bytes: Uint8Array.of(1),
  createdAt: NOW,
  possiblyPublished: true,
  returnedBy,
});

test('edits that another member has signed are staged, signed once more, and let go when the relays have them', async () => {
  const { session, rows } = await createReceiving();
  for (const name of ['Tea', 'Coffee']) await session.dispatch({ type: 'setName', name });
  const entries = await rows((all) => all.outbox.all());
  const { bytes: mergedBytes, k } = mergeEdits(entries);
  const batch = { batchId: 'one', entryIds: entries.map(({ id }) => id), mergedBytes, epoch: 0, k, relay: RELAY };
  const stage = (changes: object) => stageBatch(session, { ...batch, parts: [part('a')], ...changes });

  await expect(stage({ parts: [part('a'), part('a')] })).rejects.toThrow('distinct');
  await expect(stage({ epoch: 1 })).rejects.toThrow('not the current held epoch');
  await expect(stage({ entryIds: [1000] })).rejects.toThrow('missing or already batched');
  await expect(stage({ k: [99] })).rejects.toThrow('k does not match');
  await expect(stage({ mergedBytes: Uint8Array.of(0, 0) })).rejects.toThrow('merged bytes do not match');
  await stage({});
  await expect(stage({})).rejects.toThrow('already exists');
  await expect(stage({ batchId: 'two' })).rejects.toThrow('already batched');

  await expect(stageVariant(session, 'one', RELAY, [part('a')])).rejects.toThrow('reuses an event id');
  await expect(stageVariant(session, 'none', RELAY, [part('b')])).rejects.toThrow('batch missing');
  expect(await retireDeliveredBatch(session, 'one', NOW)).toBe(false);
  expect(await stageVariant(session, 'one', RELAY, [part('b', [RELAY])])).toBe(1);
  expect(await retireDeliveredBatch(session, 'one', NOW)).toBe(true);
  expect(await rows((all) => all.outbox.all())).toEqual([]);
});

test('a checked document takes the place of the board’s, unless that has changed or lacks own edits', async () => {
  const { session, needs, rows, meta, receive } = await createReceiving();
  await session.dispatch({ type: 'setName', name: 'Tea' });
  const ben = await createOther(5);
  await receive(ben.write('a', 1));
  ben.hear(...(await rows((all) => all.all('docUpdates'))).map(({ bytes }) => bytes));
  ben.write('b', 2);
  const read = () =>
    rows(async (all) => ({
      bytes: Y.encodeStateAsUpdate(ben.board.doc),
      expectedRevision: (await all.get('counters'))?.revision ?? 0,
      expectedOutboxIds: (await all.outbox.all()).map(({ id }) => id),
      retainLocalSeqs: [1],
      clients: await all.all('clients'),
      seen: await all.all('seen'),
      voided: [],
    }));
  const install = async (changes: Partial<ValidatedSnapshot> = {}) =>
    installValidatedSnapshot(needs, { ...(await read()), ...changes });

  await expect(install()).rejects.toThrow('requires resolved outbox');
  await rows(async (all) => {
    for (const { id } of await all.outbox.all()) await all.outbox.delete(id);
  });
  await expect(install({ expectedRevision: 1 })).rejects.toThrow('has changed since');
  await expect(install({ retainLocalSeqs: [] })).rejects.toThrow('retain every local');
  await expect(install({ retainLocalSeqs: [1, 2] })).rejects.toThrow('nonexistent');
  await expect(install({ clients: [] })).rejects.toThrow('provenance');
  expect(await meta()).toEqual({ a: 1, name: 'Tea' });
  await install();
  expect(await meta()).toEqual({ a: 1, b: 2, name: 'Tea' });
  await session.dispatch({ type: 'setName', name: 'Coffee' });
  expect(await meta()).toMatchObject({ name: 'Coffee' });
});
