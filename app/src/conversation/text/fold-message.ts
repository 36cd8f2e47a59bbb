import type { MessageBlock, Table, TableCell } from './message-blocks.ts';
import { beginningOf } from './message-words.ts';

const LONG = { characters: 700, lines: 12 };
/** Less than makes a message long, so that opening one always shows more. */
const FOLDED = { characters: 600, lines: 10 };

type Size = { readonly characters: number; readonly lines: number };

/** The beginning of a long message, or null for one that stands whole. */
export function foldMessage(blocks: readonly MessageBlock[]): readonly MessageBlock[] | null {
  const whole = blocks.map(sizeOf).reduce(add, { characters: 0, lines: 0 });
  if (whole.characters <= LONG.characters && whole.lines <= LONG.lines) return null;

  const folded: MessageBlock[] = [];
  let left: Size = FOLDED;
  for (const block of blocks) {
    if (left.characters <= 0 || left.lines <= 0) break;
    const part = cut(block, left);
    folded.push(part);
    const { characters, lines } = sizeOf(part);
    left = { characters: left.characters - characters, lines: left.lines - lines };
    if (part !== block) break;
  }
  const last = folded.at(-1);
  if (last?.kind !== 'text') return [...folded, { kind: 'text', text: '…' }];
  return [...folded.slice(0, -1), { kind: 'text', text: `${last.text}…` }];
}

/** The block itself when it fits. */
function cut(block: MessageBlock, left: Size): MessageBlock {
  const { characters, lines } = sizeOf(block);
  if (characters <= left.characters && lines <= left.lines) return block;
  if (block.kind === 'table') return { kind: 'table', table: cutTable(block.table, left) };
  const whole = block.text.split('\n').slice(0, left.lines).join('\n');
  return { kind: block.kind, text: beginningOf(whole, left.characters) };
}

/** The header, and as many rows as fit, but always one. */
function cutTable(table: Table, left: Size): Table {
  const { header = [], rows } = table;
  let size = { characters: widthOf(header), lines: header.length > 0 ? 1 : 0 };
  const tooMany = rows.findIndex((row) => {
    size = add(size, { characters: widthOf(row), lines: 1 });
    return size.characters > left.characters || size.lines > left.lines;
  });
  return { ...table, rows: rows.slice(0, tooMany < 0 ? undefined : Math.max(1, tooMany)) };
}

function sizeOf(block: MessageBlock): Size {
  if (block.kind !== 'table') return { characters: block.text.length, lines: block.text.split('\n').length };
  const { header, rows } = block.table;
  const all = header ? [header, ...rows] : rows;
  return { characters: all.reduce((sum, row) => sum + widthOf(row), 0), lines: all.length };
}

const widthOf = (row: readonly TableCell[]) => row.reduce((sum, { text }) => sum + text.length, 0);
const add = (a: Size, b: Size): Size => ({ characters: a.characters + b.characters, lines: a.lines + b.lines });
