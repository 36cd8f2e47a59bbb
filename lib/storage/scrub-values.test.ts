/*
 * Checks on an in-memory store which mentions of a removed room disappear and which are reported.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from './memory-store.ts';
import { scrubStoredValues } from './scrub-values.ts';

test('everything that names the removed room leaves the records, and values that must stay are reported', () => {
  const kept = { rooms: ['X', { id: 'X', at: 1 }, 'Y', { id: 'Z' }], 'X-key': 1, name: 'X' };
  const store = createMemoryStore([
    ['list', JSON.stringify(kept)],
    ['of.X.here', '1'],
    ['words', 'about X'],
    ['other', '["Y"]'],
    ['spared.X', 'X'],
  ]);
  // 'list' still has X as a field's text, and 'words' is not JSON, so nothing in it can be
  // dropped. The spared record is not reported.
  expect(scrubStoredValues(store, ['X'], (key) => key.startsWith('spared'))).toEqual(['list', 'words']);
  expect(JSON.parse(store.get('list') ?? '')).toEqual({ rooms: ['Y', { id: 'Z' }], name: 'X' });
  expect(store.keys().toSorted()).toEqual(['list', 'other', 'spared.X', 'words']);
});
