import { type Align, MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, type MessageBlock } from './message-blocks.ts';

/** Lines that belong together, and what they make. Null for lines that stay words. */
export type FoundBlock = { readonly block: MessageBlock | null; readonly end: number };

/** A line with cells, and under it one such as "|:--|--:|", which says how its columns stand. */
export function readPipeTable(lines: readonly string[], at: number): FoundBlock | null {
  const [first = '', rule = ''] = lines.slice(at, at + 2);
  const header = BAR.test(first) ? splitCells(first) : [];
  const aligns = header.length > 0 ? readRule(rule) : null;
  if (aligns?.length !== header.length || header.length > MAX_TABLE_COLUMNS) return null;
  if (header.length === 1 && !first.trim().startsWith('|')) return null;

  const columns = header.length;
  let end = at + 2;
  while (BAR.test(lines[end] ?? '')) end++;
  // each of its lines could begin another one, and all of them would be read again
  if (end - at - 2 > MAX_TABLE_ROWS) return { block: null, end };
  const rows = lines.slice(at + 2, end).map((line) => toColumns(splitCells(line), columns));
  const withAligns = (row: readonly string[]) => row.map((text, index) => ({ text, align: aligns[index] ?? 'start' }));
  const table = { header: withAligns(header), rows: rows.map(withAligns), columns };
  return { block: { kind: 'table', table }, end };
}

/** Bars with a backslash before them belong to the words. */
const BAR = /(?<!\\)\|/;

export const splitBars = (line: string): readonly string[] => line.split(BAR);
export const cellText = (piece: string): string => piece.trim().replaceAll('\\|', '|');

function splitCells(line: string): readonly string[] {
  const pieces = splitBars(line.trim()).map(cellText);
  const from = pieces[0] === '' ? 1 : 0;
  return pieces.slice(from, pieces.length > from + 1 && pieces.at(-1) === '' ? -1 : undefined);
}

function readRule(line: string): readonly Align[] | null {
  if (!line.includes('-') || !/[|+]/.test(line)) return null;
  const marks = line
    .trim()
    .replace(/^[|+]|[|+]$/g, '')
    .split(/[|+]/);
  if (!marks.every((mark) => /^\s*:?-+:?\s*$/.test(mark))) return null;
  return marks.map((mark) => (!mark.trim().endsWith(':') ? 'start' : mark.trim().startsWith(':') ? 'center' : 'end'));
}

/** What is too much stays readable in the last cell. */
const toColumns = (cells: readonly string[], columns: number): readonly string[] =>
  Array.from({ length: columns }, (_, index) =>
    index === columns - 1 ? cells.slice(index).join(' | ') : (cells[index] ?? ''),
  );
