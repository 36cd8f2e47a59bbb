import { readDrawnGrid } from './drawn-grid.ts';
import type { MessageBlock } from './message-blocks.ts';
import { type FoundBlock, readPipeTable } from './pipe-table.ts';

const LONGEST_SCANNED = 20_000;
/** Most messages hold none of these, and no table either. */
const TABLE_SIGNS = /[\u2500-\u257f|]|\+-/;

/** People paste tables into messages, and agents draw them. */
export function splitMessageBlocks(text: string): readonly MessageBlock[] {
  if (text.length > LONGEST_SCANNED || !TABLE_SIGNS.test(text)) return [{ kind: 'text', text }];
  const lines = text.split('\n');
  const blocks: MessageBlock[] = [];
  let words: string[] = [];
  let grid: FoundBlock = { end: 0, block: null };

  function endWords(): void {
    const last = words.findLastIndex((line) => line.trim() !== '');
    if (last >= 0) blocks.push({ kind: 'text', text: words.slice(0, last + 1).join('\n') });
    words = [];
  }

  for (let at = 0; at < lines.length; ) {
    // lines that make no grid together make none in part: they are looked at once
    if (at >= grid.end) grid = readDrawnGrid(lines, at);
    const found = grid.block ? grid : readPipeTable(lines, at);
    if (found?.block) {
      endWords();
      blocks.push(found.block);
      grid = { end: found.end, block: null };
      at = found.end;
      while (lines[at]?.trim() === '') at++;
    } else {
      const end = found?.end ?? at + 1;
      words.push(...lines.slice(at, end));
      at = end;
    }
  }
  if (blocks.length === 0) return [{ kind: 'text', text }];
  if (words.length > 0) blocks.push({ kind: 'text', text: words.join('\n') });
  return blocks;
}
