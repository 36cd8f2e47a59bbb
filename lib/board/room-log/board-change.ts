import { createDecoder, readVarUint } from 'lib0/decoding';
import * as Y from 'yjs';
import type { BoardBlob } from '../../chat/board-chunks.ts';
import { contentFault, placeFault } from '../document/update-shape.ts';

/** Something that was changed on a room's board, or all of it at once. */
export type BoardChange = BoardBlob & {
  /** By its sender's clock, in whole seconds. */
  readonly at: number;
};

/** As `checkUpdateShape`, but with deletions, and with gaps where changes of others lie. Never throws. */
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
    // of two sections for one client, the library would keep the second, and wait for the first for good
    return readVarUint(createDecoder(update)) === next.size;
  } catch {
    return false;
  }
}
