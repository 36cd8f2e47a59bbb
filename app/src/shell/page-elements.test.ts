import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { PAGE_ELEMENTS } from './page-elements.ts';

test('the page has every element that scripts look for, once', () => {
  const markup = readFileSync('web/index.html', 'utf8');
  const elements = Array.from(markup.matchAll(/<(\w+)[^>]*? id="(\w+)"/g), ([, tag, id]) => `${id}: ${tag}`);
  expect(new Set(elements).size).toBe(elements.length);
  expect(elements).toEqual(expect.arrayContaining(Object.entries(PAGE_ELEMENTS).map(([id, tag]) => `${id}: ${tag}`)));
});
