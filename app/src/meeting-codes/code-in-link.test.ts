import { expect, test } from 'vitest';
import { codeInLink } from './code-in-link.ts';

test.each([
  ['https://quendle.invalid/j/?c=ABCDEFGH', { code: 'ABCDEFGH', words: null }],
  [
    'https://chat.example.org/j/?c=ABCDEFGH#river-apply-window-zoom',
    { code: 'ABCDEFGH', words: 'river-apply-window-zoom' },
  ],
  // other pages have fields of that name, too
  ['https://videos.example/watch?c=ABCDEFGH', null],
  ['https://news.example/?c=today', null],
])('the meeting code in %s', (link, opened) => {
  expect(codeInLink(link)).toEqual(opened);
});
