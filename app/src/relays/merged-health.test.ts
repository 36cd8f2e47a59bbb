/*
 * Merges three reports about one relay in which no single report has all the expected values, then
 * merges none at all.
 */
import { expect, test } from 'vitest';
import { mergeHealth } from './merged-health.ts';

const A = { url: 'wss://a.example/', read: true, write: true };

test('a relay that two connections use shows the last write, the best state and the worst of the rest', () => {
  const reports = [
    {
      ...A,
      state: 'disconnected',
      lastError: 'Connection failed',
      lastPublishedAt: 5,
      publishLatencyMs: 50,
      readEvidence: 'confirmed',
      unreturned: [1],
    },
    { ...A, state: 'connected', lastError: 'odd', lastPublishedAt: 9, publishLatencyMs: 90, unreturned: [1, 1460] },
    { ...A, state: 'connecting', lastError: 'Write REFUSED: full', readEvidence: 'refused' },
  ] as const;
  // The latency of 90 comes with the write at 9, from the same report, while the error is chosen
  // by its kind: `odd` fits only the last class.
  expect(mergeHealth(A, reports, false)).toEqual({
    ...A,
    state: 'connected',
    lastError: 'Write REFUSED: full',
    lastPublishedAt: 9,
    publishLatencyMs: 90,
    readEvidence: 'refused',
    unreturned: [1, 1460],
  });
  expect(mergeHealth(A, [], false)).toMatchObject({ ...A, state: 'idle' });
});
