import { describe, expect, test } from 'vitest';
import { foldMessage } from './fold-message.ts';
import type { MessageBlock } from './message-blocks.ts';
import { messagePlainText, replySnippet } from './message-words.ts';
import { splitMessageBlocks } from './split-message.ts';

/** As a person would copy it: "header / row / row", cells with a bar between them. */
const seen = (block: MessageBlock): string => {
  if (block.kind !== 'table') return `${block.kind}: ${block.text}`;
  const { header, rows } = block.table;
  return [header, ...rows].map((row) => row?.map(({ text }) => text).join('|') ?? 'no header').join(' / ');
};
const split = (...lines: readonly string[]) => splitMessageBlocks(lines.join('\n')).map(seen);
const alignsOf = (...lines: readonly string[]) => {
  const [block] = splitMessageBlocks(lines.join('\n'));
  return block?.kind === 'table' ? block.table.rows[0]?.map(({ align }) => align) : null;
};

describe('a table', () => {
  test('written with bars stands between the words round it', () => {
    expect(
      split(
        'Prices:',
        '',
        '| what | how much |',
        '|:--|--:|',
        '| tea \\| milk | 2 |',
        'cake | 3 | 4',
        '| free',
        '',
        'Bye',
      ),
    ).toEqual(['text: Prices:', 'what|how much / tea | milk|2 / cake|3 | 4 / free|', 'text: Bye']);
    expect(alignsOf('a|b|c', ':-:|-:|-', '1|2|3')).toEqual(['center', 'end', 'start']);
  });

  test('drawn with lines is read, with and without rules between its rows', () => {
    const box = [
      '┌──────┬─────┐',
      '│ what │ sum │',
      '├──────┼─────┤',
      '│ tea  │   2 │',
      '│ cake │  13 │',
      '└──────┴─────┘',
    ];
    expect(split(...box)).toEqual(['what|sum / tea|2 / cake|13']);
    expect(alignsOf(...box)).toEqual(['start', 'end']);
    expect(
      split('+---+---+', '| a | b |', '+===+===+', '| 1 | x |', '|   | y |', '+---+---+', '| 2 | z |', '+---+---+'),
    ).toEqual(['a|b / 1|x y / 2|z']);
    expect(split('+---+', '| a |', '| b |', '+---+')).toEqual(['no header / a / b']);
  });

  test('that is none stays as it was written', () => {
    const many = ['a|b', '-|-', ...Array.from({ length: 201 }, () => '1|2')].join('\n');
    expect(splitMessageBlocks(many)).toEqual([{ kind: 'text', text: many }]);
    expect(splitMessageBlocks(many.slice(0, -4))).toHaveLength(1);
    expect(splitMessageBlocks(many.slice(0, -4))[0]?.kind).toBe('table');
    // each line could begin another table
    const endless = '|-|\n'.repeat(4_999);
    expect(splitMessageBlocks(endless)).toEqual([{ kind: 'text', text: endless }]);
    for (const text of ['this | that', 'a|b\n-|-|-', 'a\n-|', '├── src\n│   └── a\n└── b', '| a |\n| b |\n| c |']) {
      expect(splitMessageBlocks(text)).toEqual([{ kind: 'text', text }]);
    }
    expect(split('  ┌───┐', '  │ a ├─ b', '  │ c │', '  └───┘')).toEqual(['grid: ┌───┐\n│ a ├─ b\n│ c │\n└───┘']);
  });
});

describe('a long message', () => {
  const fold = (text: string) => foldMessage(splitMessageBlocks(text))?.map(seen);
  const lines = (count: number) => Array.from({ length: count }, (_, index) => `${index}`).join('\n');

  test('shows its beginning, and always has more to show', () => {
    expect([fold('a'.repeat(700)), fold(lines(12))]).toEqual([undefined, undefined]);
    expect(fold('a'.repeat(701))).toEqual([`text: ${'a'.repeat(600)}…`]);
    expect(fold(lines(13))).toEqual([`text: ${lines(10)}…`]);
    expect(fold(`${'a'.repeat(599)}${'😀'.repeat(60)}`)).toEqual([`text: ${'a'.repeat(599)}…`]);
  });

  test('keeps the header of a table, and at least one row', () => {
    const table = (cell: string) =>
      ['Look:', 'a|b', '-|-', ...Array.from({ length: 20 }, () => `${cell}|2`)].join('\n');
    expect(fold(table('1'))).toEqual(['text: Look:', `a|b${' / 1|2'.repeat(8)}`, 'text: …']);
    expect(fold(table('1'.repeat(800)))?.[1]).toBe(`a|b / ${'1'.repeat(800)}|2`);
  });
});

test('a message in plain words', () => {
  expect(messagePlainText('Prices:\n\na|b\n-|-\n1|\n2|3')).toBe('Prices:\na · b\n1\n2 · 3');
  const file = { url: '', sha256: '', key: '' };
  const snippet = (text: string, type?: string) => replySnippet({ text, attachments: [{ ...file, type }] });
  expect([
    snippet(' a\n b '),
    snippet('', 'image/png'),
    snippet('', 'constructor/a'),
    snippet('a'.repeat(161)),
  ]).toEqual(['a b', 'Photo', 'File: Encrypted file', `${'a'.repeat(160)}…`]);
});
