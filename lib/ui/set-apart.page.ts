/*
 * Measures in a real browser where the words of a sentence stand, because the text itself keeps
 * its order and only the drawing turns it round. Each sentence is built with a name from right to
 * left.
 */
import { expect, test } from 'vitest';
import { setApart } from './set-apart.ts';

const [DANA, OFER] = ['דנה', 'עופר'];

/** The words in the order in which they stand on screen, from left to right. */
function wordsOnScreen(sentence: string): readonly string[] {
  const text = document.createTextNode(sentence);
  const line = document.createElement('p');
  // On a second line the words would begin at the left again, and their `x` could not be compared.
  line.style.whiteSpace = 'nowrap';
  line.append(text);
  document.body.append(line);
  const words = Array.from(sentence.matchAll(/[\p{L}\p{N}\p{Emoji_Presentation}]+/gu), ({ 0: word, index }) => {
    const range = document.createRange();
    range.setStart(text, index);
    range.setEnd(text, index + word.length);
    return { word, x: range.getBoundingClientRect().x };
  });
  line.remove();
  return words.sort((a, b) => a.x - b.x).map(({ word }) => word);
}

type Apart = typeof setApart;

test.each([
  ['a number', (apart: Apart) => `works for ${apart(OFER)} · 2 devices`, ['works', 'for', OFER, '2', 'devices']],
  ['another name', (apart: Apart) => `With ${apart(OFER)}, ${apart(DANA)} and Ann`, ['With', OFER, DANA, 'and', 'Ann']],
])('%s after a name that is written from right to left stays behind it', (_case, sentence, words) => {
  // Without `setApart` the order must be wrong, or the case would prove nothing.
  expect(wordsOnScreen(sentence((name) => name))).not.toEqual(words);
  expect(wordsOnScreen(sentence(setApart))).toEqual(words);
});

test('a name looks the same in a question as where it stands alone, and one from left to right is left as it is', () => {
  // The name's own direction holds inside it, so the flower, though typed last, stands to the
  // left.
  expect(wordsOnScreen(`Remove ${setApart(`${OFER} 🌸`)}?`)).toEqual(['Remove', '🌸', OFER]);
  expect(setApart('Ann 🌸')).toBe('Ann 🌸');
});
