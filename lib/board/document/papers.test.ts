import { expect, test } from 'vitest';
import type { LabelSnapshot } from '../view.ts';
import { cardPaper, nextLabelColour } from './papers.ts';

const label = (color: string, name = color, archived = false): LabelSnapshot => ({ id: name, name, color, archived });

test.each([
  ['', 'red'],
  ['red', 'amber'],
  ['red red amber green blue violet', 'amber'],
  ['red amber teal blue yellow', 'violet'],
  ['red amber green blue violet', 'red'],
])('after labels that are %j, the next one is %s', (colors, next) => {
  const labels = colors
    .split(' ')
    .filter(Boolean)
    .map((color) => label(color));
  expect(nextLabelColour([...labels, label('red', 'old', true)])).toBe(next);
});

test('a card has its own paper, or that of its first label by name', () => {
  const labels = [label('violet', 'Zeta'), label('red', 'alpha'), label('blue', 'Aaa', true)];
  const byId = new Map(labels.map((each) => [each.id, each]));
  const ids = ['gone', 'Zeta', 'alpha', 'Aaa'];
  expect(cardPaper({ paper: null, labels: ids }, byId)).toBe('pink');
  expect(cardPaper({ paper: 'green', labels: ids }, byId)).toBe('green');
  expect(cardPaper({ paper: null, labels: ['gone'] }, byId)).toBe('yellow');
});
