import { expect, test } from 'vitest';
import type { AttachmentReference } from '../../../lib/board/view.ts';
import { removePlaceQuestion } from './place-words.ts';

test('the keeper reads which files new members will lack, before a file server is taken off', () => {
  const [near, far] = ['https://near.example/', 'https://far.example/'] as const;
  const cards = [[near], [near, far], [far], [far]].map((servers) => ({
    attachments: [{ servers } as unknown as AttachmentReference],
  }));
  const ask = (address: string, kind: 'relay' | 'server' = 'server') =>
    removePlaceQuestion({ address, kind, board: 'Tea', cards }, 1000).paragraphs.join(' ');
  expect(ask(near)).toContain(
    'One file may be only there. Once the board has a new key, people who join can’t open it.',
  );
  expect(ask(far)).toContain('2 files may be only there.');
  expect(ask('https://other.example/')).not.toContain('only there');
  expect(ask(far, 'relay')).not.toContain('files may be');
});
