import type { BoardDocument, FieldChange } from './board-document.ts';
import { isSharedMap, type SharedMap, write } from './shared-map.ts';

/** For a new entry, the value is a function that builds it. */
export type Put = (map: SharedMap, key: string, value: unknown) => void;

/** Runs an operation as one edit. It is then the one that can be undone. */
export function change(board: BoardDocument, run: (put: Put) => void): void {
  const changes: FieldChange[] = [];
  board.doc.transact(() =>
    run((map, key, value) => {
      const before = map.has(key) ? map.get(key) : false;
      const after = typeof value === 'function' ? () => value() : () => value;
      changes.push({ map, key, before: isSharedMap(before) ? false : before, after });
      write(map, key, after());
    }),
  );
  board.lastChange = changes;
}

/** Runs an operation after which neither it nor anything before it can be undone. */
export function changeForGood(board: BoardDocument, run: (put: Put) => void): void {
  change(board, run);
  board.lastChange = [];
}

/** Leaves the change as the last one, so that it can be done again. */
export const undo = ({ doc, lastChange }: BoardDocument): void =>
  doc.transact(() => {
    for (const { map, key, before } of lastChange.toReversed()) write(map, key, before);
  });

export const redo = ({ doc, lastChange }: BoardDocument): void =>
  doc.transact(() => {
    for (const { map, key, after } of lastChange) write(map, key, after());
  });
