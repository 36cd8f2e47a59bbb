/*
 * Runs one table of raw values through `sanitiseDisplayName` and compares each result exactly.
 */
import { expect, it } from 'vitest';
import { sanitiseDisplayName } from './names.ts';

// In the last row the cut at 32 keeps 31 letters and the blank, which the second trim removes.
it.each([
  ['blanks of any kind', ' Ann \t\n Lee\u00a0', 'Ann Lee'],
  ['invisible characters, which make look-alikes', 'A\u200bn\u202en\u2060', 'Ann'],
  ['a blank that hides between them', 'Ann \u200b Lee', 'Ann Lee'],
  ['nothing but invisible', '\u200b\u200d', null],
  ['no text', 7, null],
  ['the first 32 characters, not half of one', '🙂'.repeat(40), '🙂'.repeat(32)],
  ['no blank where it was cut', `${'a'.repeat(31)} b`, 'a'.repeat(31)],
])('cleans a name: %s', (_name, value, shown) => expect(sanitiseDisplayName(value)).toBe(shown));
