import type { PortableCard } from './format.ts';

/**
 * An imported card has its history and files as comments. Nothing proves who wrote them, so they come as words of the person who imported
 * them, and say where they are from.
 */
export type ImportedComment =
  | {
      /** What a member said about the card, or did with it. */
      readonly kind: 'comment' | 'activity';
      /** A public key, or a name from another program. */
      readonly author: string;
      readonly text: string;
      /** In milliseconds. 0 when the export does not say. */
      readonly at: number;
    }
  | { readonly kind: 'files'; readonly names: readonly string[] }
  /** The last of them, which every imported card has. */
  | { readonly kind: 'card'; readonly updatedAt: number };

const FILES =
  '[Imported file metadata; original shared references are not restored. Any restored bundle contents are kept separately on this device.]';

export const writeImportedComments = (
  { id, history, files, createdAt, updatedAt }: PortableCard,
  boardId: string,
): readonly string[] => [
  ...history
    .toSorted((a, b) => a.at - b.at)
    .map(
      ({ kind, author, at, text }) => `[Imported ${kind}; source author: ${author}; source timestamp: ${at}]\n${text}`,
    ),
  ...(files.length > 0
    ? [[FILES, ...files.map(({ name, size, type }) => `${name} (${size} bytes, ${type})`)].join('\n')]
    : []),
  `[Imported source card: ${boardId}/${id}; source created: ${createdAt}; source updated: ${updatedAt}. Source history is not authenticated.]`,
];

const START = '[Imported ';
const ENTRY = /^\[Imported (comment|activity); source author: (.{0,256}?); source timestamp: (\d{1,16})\]\n/s;
const CARD = /^\[Imported source card: .{1,200}; source updated: (\d{1,16})\. Source history is not authenticated\.\]$/;
const FILE_FACTS = / \(\d+ bytes, [^\n]*\)$/;

/** Null for a comment that a member wrote on this board. */
export function readImportedComment(text: string): ImportedComment | null {
  let found: ImportedComment | null = null;
  let rest = text;
  // of a board that was imported, exported and imported again, the first author counts
  while (rest.startsWith(START)) {
    const read = readOnce(rest);
    found = read ?? found;
    if (!read || !('text' in read)) break;
    rest = read.text;
  }
  return found;
}

function readOnce(text: string): ImportedComment | null {
  const updatedAt = CARD.exec(text)?.[1];
  if (updatedAt) return { kind: 'card', updatedAt: Number(updatedAt) };
  if (text.startsWith(`${FILES}\n`)) {
    const names = text.slice(FILES.length + 1).split('\n');
    return { kind: 'files', names: names.map((name) => name.replace(FILE_FACTS, '')) };
  }
  const [head, kind, author = '', at] = ENTRY.exec(text) ?? [];
  if (!head) return null;
  return { kind: kind === 'comment' ? 'comment' : 'activity', author, text: text.slice(head.length), at: Number(at) };
}

/** Whether a member said it, here or on the board that the card is from. */
export function isSaid({ text }: { readonly text: string }): boolean {
  const imported = readImportedComment(text);
  return !imported || imported.kind === 'comment';
}
