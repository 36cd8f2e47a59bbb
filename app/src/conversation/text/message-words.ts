import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { MessageBlock } from './message-blocks.ts';
import { splitMessageBlocks } from './split-message.ts';

const LONGEST_SNIPPET = 160;

/** A message's text for places that draw no tables: previews, notices, search, and what is read out. */
export const messagePlainText = (text: string): string => splitMessageBlocks(text).map(wordsOf).join('\n');

/** So much of a text, without half of a character that takes two units. */
export const beginningOf = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/** What stands over an answer, in place of the message that it answers. */
export function replySnippet({
  text,
  attachments,
  artwork,
}: Pick<ChatMessage, 'text' | 'attachments' | 'artwork'>): string {
  const words = messagePlainText(text).replace(/\s+/gu, ' ').trim();
  if (words.length > LONGEST_SNIPPET) return `${beginningOf(words, LONGEST_SNIPPET).trim()}…`;
  if (words) return words;
  const [file] = attachments ?? [];
  if (!file) return artwork?.length ? 'Sticker' : '';
  return FAMILIES.get(file.type?.split('/')[0] ?? '') ?? `File: ${file.name ?? 'Encrypted file'}`;
}

const FAMILIES: ReadonlyMap<string, string> = new Map([
  ['image', 'Photo'],
  ['audio', 'Audio'],
  ['video', 'Video'],
]);

function wordsOf(block: MessageBlock): string {
  if (block.kind === 'text') return block.text;
  if (block.kind === 'grid') {
    return block.text
      .replace(/[\u2500-\u257f]/g, ' ')
      .replace(/[^\S\n]+/g, ' ')
      .trim();
  }
  const { header, rows } = block.table;
  return [...(header ? [header] : []), ...rows]
    .map((row) =>
      row
        .map(({ text }) => text)
        .filter(Boolean)
        .join(' · '),
    )
    .join('\n');
}
