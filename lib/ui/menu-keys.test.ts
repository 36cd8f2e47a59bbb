/*
 * Checks where keys lead in a list of three labels, as plain calls without a page.
 */
import { expect, test } from 'vitest';
import { createTypedWord, nextMenuItem } from './menu-keys.ts';

const LABELS = ['Room info', 'Search in room', 'Settings'];

test.each([
  ['ArrowDown', 2, 0],
  ['ArrowDown', -1, 0],
  ['ArrowUp', 0, 2],
  ['ArrowUp', -1, 2],
  ['Home', 1, 0],
  ['End', 1, 2],
  ['Enter', 1, null],
])('the key %s leads from item %i to %s', (key, from, to) => {
  expect(nextMenuItem(key, from, LABELS, '')).toBe(to);
});

test('typed letters find the next item that begins with them, and start a new word after a pause', () => {
  const typed = createTypedWord();
  let at = 0;
  const type = (key: string, timeStamp: number) => {
    at = nextMenuItem(key, at, LABELS, typed({ key, timeStamp })) ?? at;
    return LABELS[at];
  };
  expect(type('s', 0)).toBe('Search in room');
  // A pause of exactly 700 ms still continues the word, now "se". The search begins after item 1,
  // so it finds item 2.
  expect(type('E', 700)).toBe('Settings');
  expect(type('r', 1401)).toBe('Room info');
  // The word is now "rx", with which no label begins, so the place stays.
  expect(type('x', 1500)).toBe('Room info');
  expect(type(' ', 3000)).toBe('Room info');
});
