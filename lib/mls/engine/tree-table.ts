import type { RatchetTree } from 'ts-mls';
import { decodeNode, type Node, nodeEncoder } from 'ts-mls/ratchetTree.js';
import { type Codec, count, list } from './codec.ts';

/**
 * A device keeps the trees of its last epochs, and from one to the next few nodes change. So each node is kept once, and a tree is
 * a list of places in the table.
 */
export const treeTable: Codec<readonly Node[]> = list([nodeEncoder, decodeNode]);
export const treePlaces: Codec<readonly number[]> = list(count);

const BLANK = 0;

export function createTreeTable() {
  const places = new Map<Node, number>();
  return {
    add: (tree: RatchetTree): readonly number[] =>
      tree.map((node) => {
        if (!node) return BLANK;
        const place = places.get(node) ?? places.size + 1;
        places.set(node, place);
        return place;
      }),
    nodes: (): readonly Node[] => [...places.keys()],
  };
}

export const treeAt = (table: readonly Node[], tree: readonly number[]): RatchetTree =>
  tree.map((place) => (place === BLANK ? undefined : table[place - 1]));
