import { createDecoder, readVarUint } from 'lib0/decoding';
import * as Y from 'yjs';
import type { BoardBlob } from '../../chat/board-chunks.ts';
import { contentFault, placeFault } from '../document/update-shape.ts';

/** Something that was changed on a room's board, or all of it at once. */
export type BoardChange = BoardBlob & {
  /** When the change was sent, in whole seconds by its sender's clock. */
  readonly at: number;
};

/** In bytes. */
const MOST_TOGETHER = 2 ** 16;

/**
 * Splits a history into parts, each for one transaction: at its end, the library looks over the whole board, and takes long where much was
 * removed in it. A large change is a part by itself.
 */
export function inParts<Change extends BoardChange>(changes: readonly Change[]): readonly (readonly Change[])[] {
  const parts: Change[][] = [];
  let bytes = Number.POSITIVE_INFINITY;
  for (const change of changes) {
    bytes += change.bytes.length;
    if (bytes > MOST_TOGETHER) {
      parts.push([]);
      bytes = change.bytes.length;
    }
    parts.at(-1)?.push(change);
  }
  return parts;
}

/** Runs what applies these changes, in one transaction if there are several. */
export function applyTogether(doc: Y.Doc, { length }: readonly BoardChange[], run: () => void, origin?: unknown): void {
  if (length > 1) doc.transact(run, origin);
  else run();
}

/**
 * Whether the update is a change of a room's board. Unlike `checkUpdateShape`, this allows deletions, and gaps where changes of others lie.
 * Never throws.
 */
export function isBoardChange(update: Uint8Array): boolean {
  try {
    const { structs, ds } = Y.decodeUpdate(update);
    if (structs.length === 0) return ds.clients.size > 0;
    const next = new Map<number, number>();
    for (const struct of structs) {
      const { client, clock } = struct.id;
      if (!(struct instanceof Y.Skip) && (placeFault(struct, next.get(client) ?? clock) ?? contentFault(struct)))
        return false;
      next.set(client, clock + struct.length);
    }
    // the library would keep only the second of two sections for one client, and wait for the first for good
    return readVarUint(createDecoder(update)) === next.size;
  } catch {
    return false;
  }
}
