import { expect, test } from 'vitest';
import type { PortableCard } from './format.ts';
import { isSaid, readImportedComment, writeImportedComments } from './imported-comments.ts';
import { cardWith } from './portable-fixture.ts';

const ANN = 'a'.repeat(64);

const CARD = cardWith({
  history: [
    { id: 'h1', author: 'Maria (Berlin) (5f1a)', text: 'Two\nlines', at: 1000, kind: 'comment' },
    { id: 'h2', author: ANN, text: 'ticked Milk', at: 2000, kind: 'activity' },
  ],
  files: [{ id: 'f', name: 'tea (1).png', type: 'image/png', size: 12, addedAt: 0 }],
});

const READ = [
  { kind: 'comment', author: 'Maria (Berlin) (5f1a)', text: 'Two\nlines', at: 1000 },
  { kind: 'activity', author: ANN, text: 'ticked Milk', at: 2000 },
  { kind: 'files', names: ['tea (1).png'] },
  { kind: 'card', updatedAt: 20 },
];

test('what an import writes is read again, also after the board was exported and imported once more', () => {
  const comments = writeImportedComments(CARD, 'tea');
  expect(comments.map(readImportedComment)).toEqual(READ);
  expect(comments.map((text) => isSaid({ text }))).toEqual([true, false, false, false]);

  const history: PortableCard['history'] = comments.map((text, at) => ({
    id: `${at}`,
    author: ANN,
    text,
    at,
    kind: 'comment',
  }));
  const again = writeImportedComments(cardWith({ history, files: [], updatedAt: 30 }), 'tea');
  expect(again.map(readImportedComment)).toEqual([...READ, { kind: 'card', updatedAt: 30 }]);
});

test('a comment that only looks imported is one of this board, and no comment is too deep to be read', () => {
  for (const text of ['Soon', '[Imported tea is best]', '[Imported comment; source author: Ann]\nSoon']) {
    expect(readImportedComment(text)).toBeNull();
    expect(isSaid({ text })).toBe(true);
  }
  const deep = '[Imported comment; source author: a; source timestamp: 1]\n'.repeat(100_000);
  expect(readImportedComment(`${deep}Soon`)).toMatchObject({ text: 'Soon' });
});
