import * as Y from 'yjs';
import { overlongTexts } from '../document/overlong-texts.ts';
import { write } from '../document/shared-map.ts';
import { isClientOf } from '../encoding/person-client-id.ts';
import { compareBoards, writeAnew } from './compare-boards.ts';

/** Undoes what members with programs of their own making have done to the room's board, by ordinary changes that every program understands. */
export type Mender = {
  /** Writes over long texts that no screen shows. Gives whether there were any. */
  emptyHiddenTexts(board: Y.Doc): boolean;
  /**
   * Writes anew what newcomers would find in other words. `unsure`: they find other words, and this device cannot tell which are right.
   */
  mendWords(board: Y.Doc, newcomers: Y.Doc): 'same' | 'mended' | 'unsure';
};

export type MenderNeeds = {
  /** The public key of the person who writes here. */
  readonly self: string;
  /** Whether this device keeps the room. Then its words count wherever devices have different ones, and else only the person’s own. */
  readonly keepsRoom: boolean;
};

/** The origin of these changes. */
export const MENDED = 'mended';

export function createMender({ self, keepsRoom }: MenderNeeds): Mender {
  const isSure = (client: number) => keepsRoom || isClientOf(self, client);
  return {
    emptyHiddenTexts(board) {
      const hidden = keepsRoom ? overlongTexts(board) : [];
      board.transact(() => {
        for (const { map, key } of hidden) write(map, key, '');
      }, MENDED);
      return hidden.length > 0;
    },
    mendWords(board, newcomers) {
      const found = compareBoards(board, newcomers, isSure);
      const entries = found.filter(({ canMend }) => canMend);
      if (entries.length === 0) return found.length > 0 ? 'unsure' : 'same';
      Y.applyUpdate(board, writeAnew(entries, board, newcomers), MENDED);
      return 'mended';
    },
  };
}
