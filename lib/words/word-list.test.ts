/*
 * Holds the word list to its exact text by a SHA-256 digest, after checks that show more plainly
 * what has changed.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { PASSWORD_WORD_LIST, PASSWORD_WORDS } from './word-list.ts';

test('the list is the one from which existing passwords and safety words were made', () => {
  const words = PASSWORD_WORD_LIST.split('\n');
  expect(words).toHaveLength(2048);
  expect(words.filter((word) => !/^[a-z]{3,8}$/.test(word))).toEqual([]);
  // Fails for a repeated word, which the set drops, as well as for a wrong order.
  expect(words).toEqual([...PASSWORD_WORDS].sort());
  expect(createHash('sha256').update(PASSWORD_WORD_LIST).digest('hex')).toBe(
    'c00c3db0c8bd5d12c069dd72c28872c58ef5cf6f72d05cf0a5340d98d496e94f',
  );
});
