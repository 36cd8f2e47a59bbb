/*
 * Tests `createStartRecord` on real localStorage, emptied before each test. Another call with a
 * later time plays the next start.
 */
import { beforeEach, expect, test } from 'vitest';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createStartRecord } from './start-record.ts';

const store = createKeyValueStore(() => localStorage);
beforeEach(() => localStorage.clear());

test('a start finds the time of the one before, however often it checks', () => {
  expect(createStartRecord(store, 1000)()).toEqual({ keeps: true, lastStart: null });
  const second = createStartRecord(store, 2000);
  // By the second check storage holds 2000, yet the answer stays 1000, because the first check
  // remembers what it read.
  expect([second(), second()]).toEqual([
    { keeps: true, lastStart: 1000 },
    { keeps: true, lastStart: 1000 },
  ]);
});

// The last text is all digits but lies above 8.64e15. The others fail the digits-only pattern.
test.each(['', 'yesterday', '-5', '9e99', '99999999999999999999'])('%j is no time of a start', (text) => {
  localStorage.setItem('quendle.last-start.v1', text);
  expect(createStartRecord(store, 1000)()).toEqual({ keeps: true, lastStart: null });
});

test('storage that is full or switched off does not keep anything', () => {
  localStorage.setItem('filler', 'x'.repeat(5 * 1024 * 1024 - 'filler'.length));
  const off = createKeyValueStore(() => {
    throw new DOMException('The operation is insecure.', 'SecurityError');
  });
  expect(createStartRecord(store, 1000)().keeps).toBe(false);
  expect(createStartRecord(off, 1000)().keeps).toBe(false);
});
