import type { CiphersuiteImpl, RatchetTree } from 'ts-mls';
import { calculateParentHash } from 'ts-mls/parentHash.js';
import { resolution } from 'ts-mls/ratchetTree.js';
import { left, right, toNodeIndex } from 'ts-mls/treemath.js';
import { isSameBytes } from '../../crypto/bytes.ts';

type Hash = CiphersuiteImpl['hash'];

/**
 * Whether each key above the leaves was made by a member below it, and is known to all below it but those that it names as added since (RFC
 * 9420, 7.9.2). Otherwise a removed member could read on. The library does not check whom a key names.
 */
export async function areParentKeysProven(tree: RatchetTree, hash: Hash): Promise<boolean> {
  for (const [at, node] of tree.entries()) {
    if (node?.nodeType !== 'parent') continue;
    const added = node.parent.unmergedLeaves.map((leaf) => 2 * leaf);
    // the keys to which a secret is sealed so that all members on one side get it
    const sides = [left, right].map((side) => resolution(tree, side(toNodeIndex(at))) as number[]);
    if (!added.every((leaf) => sides.some((side) => side.includes(leaf)))) return false;
    const isProven = await Promise.all(
      sides.map(async (side) => {
        const [maker, ...others] = side.filter((each) => !added.includes(each));
        return maker !== undefined && others.length === 0 && namesKeyAbove(tree, maker, hash);
      }),
    );
    if (!isProven.includes(true)) return false;
  }
  return true;
}

/**
 * Whether a node names the key above it. A member who makes new keys puts the hash of each into the one below it, and that of the lowest
 * into the leaf that they sign.
 */
async function namesKeyAbove(tree: RatchetTree, at: number, hash: Hash): Promise<boolean> {
  const named = hashNamedBy(tree[at]);
  if (!named) return false;
  const [expected] = await calculateParentHash(tree, toNodeIndex(at), hash);
  return isSameBytes(named, expected);
}

function hashNamedBy(node: RatchetTree[number]): Uint8Array | null {
  if (node?.nodeType === 'parent') return node.parent.parentHash;
  return node?.leaf.leafNodeSource === 'commit' ? node.leaf.parentHash : null;
}
