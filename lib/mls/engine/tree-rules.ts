import type { CiphersuiteImpl, RatchetTree } from 'ts-mls';
import { encodeLeafNode } from 'ts-mls/leafNode.js';
import type { Node } from 'ts-mls/ratchetTree.js';
import { toHex } from '../../crypto/bytes.ts';
import { ADMINS_EXTENSION } from './roles.ts';

/**
 * What a group's tree may hold. The library asks some of this only of the tree that the next change finds, and of the author of that
 * change not at all: whoever brought in a key twice would put out of the group whoever changes it next.
 */

const KEY_BYTES = 32;
/** Every member keeps it, and every newcomer gets it. */
const MOST_LEAF_BYTES = 16_384;
/** With empty places. No Welcome has room for more members, and each place costs a newcomer time, even an empty one. */
const MOST_LEAVES = 2048;

/** Each key once, and all leaves such that the others can go on with them. */
export function isSoundTree(tree: RatchetTree): boolean {
  const nodes = tree.filter((node) => node !== undefined);
  const keys = nodes.flatMap(keysOf);
  return (
    tree.length < 2 * MOST_LEAVES &&
    new Set(keys.map(toHex)).size === keys.length &&
    keys.every(({ length }) => length === KEY_BYTES) &&
    nodes.every(isSoundNode)
  );
}

/** The same of what a commit has made of a tree. Every member comes to the same answer. */
export async function isSoundChange(before: RatchetTree, after: RatchetTree, suite: CiphersuiteImpl): Promise<boolean> {
  if (!isSoundTree(after)) return false;
  const known = new Set(before);
  const fresh = after.filter((node) => node !== undefined && !known.has(node)) as Node[];
  const answers = await Promise.all(fresh.map((node) => takesSecrets(encryptionKeyOf(node), suite)));
  return answers.every(Boolean);
}

const encryptionKeyOf = (node: Node): Uint8Array =>
  node.nodeType === 'leaf' ? node.leaf.hpkePublicKey : node.parent.hpkePublicKey;

const keysOf = (node: Node): Uint8Array[] =>
  node.nodeType === 'leaf' ? [node.leaf.hpkePublicKey, node.leaf.signaturePublicKey] : [node.parent.hpkePublicKey];

function isSoundNode(node: Node): boolean {
  if (node.nodeType === 'parent') return true;
  const { credentials, extensions } = node.leaf.capabilities;
  return (
    credentials.includes('basic') &&
    extensions.includes(ADMINS_EXTENSION) &&
    encodeLeafNode(node.leaf).length <= MOST_LEAF_BYTES
  );
}

/** With some points of the curve nobody can agree on a secret. One of them in a tree, and no commit can be made. */
async function takesSecrets(key: Uint8Array, { hpke }: CiphersuiteImpl): Promise<boolean> {
  try {
    const nothing = new Uint8Array();
    await hpke.seal(await hpke.importPublicKey(key), nothing, nothing);
    return true;
  } catch {
    return false;
  }
}
