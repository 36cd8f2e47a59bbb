import { expect, test, vi } from 'vitest';
import { systemClock } from '../../flow/clock.ts';
import { readSnapshotOffThread } from './read-off-thread.ts';
import { boardCalled, createAuthor, inputFor, RELAY, storedOn } from './snapshot-fixture.ts';

const keeper = await createAuthor();
const stored = storedOn({ [RELAY]: keeper.sendInline(boardCalled('Tea')) });
const needs = { stored, clock: systemClock, fetch };

test('a snapshot is read on another thread, and on the page when its script is missing', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const found = await readSnapshotOffThread(inputFor(keeper), needs);
  expect(found).toMatchObject({ status: 'found', snapshot: { participant: keeper.person } });
  expect(warn).not.toHaveBeenCalled();

  const openWorker = () => new Worker('/missing.js', { type: 'module' });
  expect(await readSnapshotOffThread(inputFor(keeper), needs, openWorker)).toEqual(found);
  const reason = 'Snapshot read worker failed (load): error event';
  expect(warn).toHaveBeenCalledWith('Snapshot read runs on the page:', reason);
});
