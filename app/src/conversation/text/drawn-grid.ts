import { type Align, MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, type Table } from './message-blocks.ts';
import { cellText, type FoundBlock, splitBars } from './pipe-table.ts';

/** How lines are drawn: with the characters that were made for it, or with "+", "-" and "|". */
type Style = {
  belongs(line: string): boolean;
  /** Only drawn, without words. */
  isRule(line: string): boolean;
  /** Cells between two upright lines. */
  isRow(line: string): boolean;
  split(line: string): readonly string[];
};

const LEAST_LINES = 3;
const UPRIGHT = /[│┃║╎╏┆┇┊┋]/;

const BOX: Style = {
  belongs: (line) => /^\s*[\u2500-\u257f]/.test(line),
  isRule: (line) => /^[\s\u2500-\u257f]+$/.test(line) && /[─━┄┅┈┉╌╍═]/.test(line),
  isRow: (line) => UPRIGHT.test(line.trim().charAt(0)) && UPRIGHT.test(line.trimEnd().slice(-1)),
  split: (line) => line.split(UPRIGHT),
};
const ASCII: Style = {
  belongs: (line) => ASCII.isRule(line) || ASCII.isRow(line),
  isRule: (line) => /^\s*\+[-=+:]+\+\s*$/.test(line) && /[-=]/.test(line),
  isRow: (line) => /^\s*\|.*\|\s*$/.test(line),
  split: splitBars,
};

export function readDrawnGrid(lines: readonly string[], at: number): FoundBlock {
  const style = [BOX, ASCII].find(({ belongs }) => belongs(lines[at] ?? ''));
  if (!style) return { end: at + 1, block: null };
  let end = at + 1;
  while (end < lines.length && style.belongs(lines[end] as string)) end++;
  const grid = lines.slice(at, end);
  const rules = grid.filter(style.isRule).length;
  const hasRow = grid.some((line) => style.isRow(line) && !style.isRule(line));
  if (grid.length < LEAST_LINES || !hasRow || (style === ASCII && rules === 0)) return { end, block: null };
  const table = readTable(grid, style);
  return { end, block: table ? { kind: 'table', table } : { kind: 'grid', text: withoutIndent(grid) } };
}

/** Null when the lines draw something else. */
function readTable(grid: readonly string[], style: Style): Table | null {
  const groups = splitAtRules(grid, style);
  const columns = groups[0]?.[0]?.length ?? 0;
  const isEven = groups.flat().every((cells) => cells.length === columns);
  if (columns < 1 || columns > MAX_TABLE_COLUMNS || !isEven) return null;

  const [head = [], ...others] = groups;
  const header = others.length > 0 ? joinLines(head) : undefined;
  // with a rule between all rows, a row may have several lines
  const body = others.length > 1 ? others.map(joinLines) : (others[0] ?? head).map((line) => joinLines([line]));
  if (body.length > MAX_TABLE_ROWS) return null;

  const aligns = Array.from({ length: columns }, (_, column) => commonAlign(body.map((row) => row[column]?.align)));
  const settle = (row: Row, keepsOwn: boolean) =>
    row.map(({ text, align }, column) => ({ text, align: (keepsOwn && align) || aligns[column] || 'start' }));
  return { header: header && settle(header, true), rows: body.map((row) => settle(row, false)), columns };
}

type Row = readonly { readonly text: string; readonly align: Align | null }[];

/** The cells of each line, as they were drawn. A line that is no row has none. */
function splitAtRules(grid: readonly string[], style: Style): readonly (readonly (readonly string[])[])[] {
  const groups: string[][][] = [[]];
  for (const line of grid) {
    if (style.isRule(line)) groups.push([]);
    else groups.at(-1)?.push(style.isRow(line) ? style.split(line.trim()).slice(1, -1) : []);
  }
  return groups.filter((group) => group.length > 0);
}

const joinLines = (lines: readonly (readonly string[])[]): Row =>
  (lines[0] ?? []).map((_, column) => {
    const pieces = lines.map((cells) => cells[column] ?? '').filter((piece) => piece.trim() !== '');
    return { text: pieces.map(cellText).join(' '), align: pieces.map(alignOf).find((align) => align !== null) ?? null };
  });

/** How a cell was meant to stand shows in the blanks round its words. */
function alignOf(piece: string): Align | null {
  const left = piece.length - piece.trimStart().length;
  const right = piece.length - piece.trimEnd().length;
  if (left <= 1 && right <= 1) return null;
  if (left <= 1) return 'start';
  if (right <= 1) return 'end';
  return Math.abs(left - right) <= 1 ? 'center' : left < right ? 'start' : 'end';
}

function commonAlign(aligns: readonly (Align | null | undefined)[]): Align {
  const count = (align: Align) => aligns.filter((each) => each === align).length;
  const [most] = (['start', 'end', 'center'] as const).toSorted((a, b) => count(b) - count(a));
  return most ?? 'start';
}

function withoutIndent(lines: readonly string[]): string {
  const indent = Math.min(...lines.map((line) => line.length - line.trimStart().length));
  return lines.map((line) => line.slice(indent).trimEnd()).join('\n');
}
