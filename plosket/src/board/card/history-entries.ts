import { compareTexts } from '../../../../lib/board/document/order-keys.ts';
import { readImportedComment } from '../../../../lib/board/portable/imported-comments.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';

/** One thing that was said about a card, or done with it. */
export type HistoryEntry = {
  readonly id: string;
  /** A public key or, on an imported card, maybe a name from another program. */
  readonly author: string;
  readonly text: string;
  /** In milliseconds. */
  readonly at: number;
  readonly isComment: boolean;
  /** The public key of the member who brought it from another board. */
  readonly importedBy?: string;
};

/** What an import says of a card beside its comments. */
export type CardOrigin = {
  readonly steps: readonly HistoryEntry[];
  readonly files: readonly string[];
  /** In milliseconds. 0 when the export did not say. */
  readonly updatedAt: number;
};

export type CardEntries = {
  readonly entries: readonly HistoryEntry[];
  /** Null for a card that was made on this board. */
  readonly origin: CardOrigin | null;
};

/** The entries, the oldest first. */
export function readEntries({ comments, activity }: CardSnapshot): CardEntries {
  const stored = [
    ...comments.map((entry) => ({ ...entry, isComment: true })),
    ...activity.map((entry) => ({ ...entry, isComment: false })),
  ].sort((a, b) => a.createdAt - b.createdAt || compareTexts(a.id, b.id));
  const entries: HistoryEntry[] = [];
  const steps: HistoryEntry[] = [];
  const files: string[] = [];
  let updatedAt: number | null = null;
  for (const { id, authorPubkey, text, createdAt, isComment } of stored) {
    const imported = isComment ? readImportedComment(text) : null;
    if (!imported) entries.push({ id, author: authorPubkey, text, at: createdAt, isComment });
    else if (imported.kind === 'files') files.push(...imported.names);
    else if (imported.kind === 'card') updatedAt = imported.updatedAt;
    else {
      const { kind, ...rest } = imported;
      const isSaid = kind === 'comment';
      (isSaid ? entries : steps).push({ ...rest, id, isComment: isSaid, importedBy: authorPubkey });
    }
  }
  const isImported = steps.length + files.length > 0 || updatedAt !== null;
  return {
    entries: withoutRepeats(entries),
    origin: isImported ? { steps: withoutRepeats(steps), files, updatedAt: updatedAt ?? 0 } : null,
  };
}

/** A text that is stored again and again during typing leaves one line, not twenty. */
const withoutRepeats = (entries: readonly HistoryEntry[]): readonly HistoryEntry[] =>
  entries.filter((entry, place) => {
    const next = entries[place + 1];
    return entry.isComment || next?.isComment || entry.text !== next?.text || entry.author !== next.author;
  });
