/*
 * Checks how links are cut out of pasted text by splitLinks, and which of them firstLinkIn picks
 * for a field that takes one.
 */
import { expect, test } from 'vitest';
import { firstLinkIn, splitLinks } from './text-links.ts';

test.each([
  ['See https://example.org/a?b=c#d.', ['https://example.org/a?b=c#d']],
  ['(https://example.org/plan), and HTTP://example.org!', ['https://example.org/plan', 'HTTP://example.org']],
  [
    'https://example.org/Ann_(painter) and [https://example.org/x]',
    ['https://example.org/Ann_(painter)', 'https://example.org/x'],
  ],
  ['Paste this.\nquendle://join#abc, or quendle://c/abcdefgh!', ['quendle://join#abc', 'quendle://c/abcdefgh']],
  ['See _https://example.org/a_, (quendle://join#B2x_).', ['quendle://join#B2x_']],
  [
    '_Look: https://example.org/a_ and https://example.org/j/#/b/t_a/c/m_',
    ['https://example.org/a', 'https://example.org/j/#/b/t_a/c/m_'],
  ],
  ['https://example.org/\u202Egpj.exe', ['https://example.org/']],
  ['quendle://elsewhere#abc javascript:alert(1) file:///etc/passwd example.org https:// xhttps://example.org', []],
])('%s', (text, links) => {
  const pieces = splitLinks(text);
  expect(pieces.filter(({ isLink }) => isLink).map((piece) => piece.text)).toEqual(links);
  // What is trimmed from a link must turn up in the plain piece after it, so no character is lost.
  expect(pieces.map((piece) => piece.text).join('')).toBe(text);
});

test('a stranger’s endless brackets cost no time', () => {
  // Searching the whole link again for each bracket would take time that grows with the square of
  // their number.
  const brackets = ')'.repeat(500_000);
  expect(splitLinks(`https://example.org/${brackets}`)).toEqual([
    { text: 'https://example.org/', isLink: true },
    { text: brackets, isLink: false },
  ]);
});

// A link with "#" wins over an earlier one without it.
test.each([
  ['Our plan: https://news.example/today\nquendle://join#abc\nAda', 'quendle://join#abc'],
  ['See https://chat.example.org/j/.', 'https://chat.example.org/j/'],
  [' nostr:card ', 'nostr:card'],
])('a field for one link takes from %j what may carry a key', (text, link) => {
  expect(firstLinkIn(text)).toBe(link);
});
