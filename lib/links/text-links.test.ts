import { expect, test } from 'vitest';
import { splitLinks } from './text-links.ts';

test.each([
  ['See https://example.org/a?b=c#d.', ['https://example.org/a?b=c#d']],
  ['(https://example.org/plan), and HTTP://example.org!', ['https://example.org/plan', 'HTTP://example.org']],
  [
    'https://example.org/Ann_(painter) and [https://example.org/x]',
    ['https://example.org/Ann_(painter)', 'https://example.org/x'],
  ],
  ['Paste this.\nquendle://join#abc, or quendle://c/abcdefgh!', ['quendle://join#abc', 'quendle://c/abcdefgh']],
  ['https://example.org/\u202Egpj.exe', ['https://example.org/']],
  ['quendle://elsewhere#abc javascript:alert(1) file:///etc/passwd example.org https:// xhttps://example.org', []],
])('%s', (text, links) => {
  const pieces = splitLinks(text);
  expect(pieces.filter(({ isLink }) => isLink).map((piece) => piece.text)).toEqual(links);
  expect(pieces.map((piece) => piece.text).join('')).toBe(text);
});

test('a stranger’s endless brackets cost no time', () => {
  const brackets = ')'.repeat(500_000);
  expect(splitLinks(`https://example.org/${brackets}`)).toEqual([
    { text: 'https://example.org/', isLink: true },
    { text: brackets, isLink: false },
  ]);
});
