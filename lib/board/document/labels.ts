import type { LabelSnapshot } from '../view.ts';
import type { BoardDocument } from './board-document.ts';
import { compareTexts } from './order-keys.ts';
import { isLive } from './places.ts';
import { createSharedMap, entriesOf, isSharedMap, requireEntry, textOf } from './shared-map.ts';
import { change } from './undo.ts';

const LONGEST_LABEL_NAME = 60;

export function addLabel(board: BoardDocument, name: string, color: string, id: string = crypto.randomUUID()): string {
  change(board, (put) => put(board.labels, id, () => createSharedMap({ id, name, color, archived: false })));
  return id;
}

export function updateLabel(board: BoardDocument, id: string, name: string, color: string): void {
  const label = board.labels.get(id);
  if (!isSharedMap(label) || !name.trim() || name.length > LONGEST_LABEL_NAME) throw new Error('Invalid label');
  change(board, (put) => {
    put(label, 'name', name.trim());
    put(label, 'color', color);
  });
}

/** Cards keep it, and show it again when it comes back. */
export function archiveLabel(board: BoardDocument, id: string): void {
  const label = requireEntry(board.labels, id, 'label');
  change(board, (put) => put(label, 'archived', true));
}

export const listLabels = ({ labels }: BoardDocument): readonly LabelSnapshot[] =>
  entriesOf(labels)
    .map(([id, label]) => ({
      id,
      name: textOf(label, 'name'),
      color: textOf(label, 'color'),
      archived: !isLive(label),
    }))
    .sort((a, b) => compareTexts(a.id, b.id));
