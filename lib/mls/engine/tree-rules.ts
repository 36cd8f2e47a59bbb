import type { CiphersuiteImpl, ClientState, RatchetTree } from 'ts-mls';
import { encodeLeafNode } from 'ts-mls/leafNode.js';
import type { Node } from 'ts-mls/ratchetTree.js';
import { toHex } from '../../crypto/bytes.ts';
import { ADMINS_EXTENSION } from './roles.ts';

/**
 * The rules for a group's tree. The library checks some of this only in the tree that the next change finds, and never for the author of
 * that change: a member who brought in a key twice would put the next author out of the group.
 */

const KEY_BYTES = 32;
/** Every member keeps it, and every newcomer gets it. */
const MOST_LEAF_BYTES = 16_384;
/** The most places in a tree, empty ones included. No Welcome has room for more members, and each place costs a newcomer time. */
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

/** Whether a commit leaves the tree sound. Every member comes to the same answer. */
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

/**
 * Whether secrets can be sealed to this key. With some points of the curve there is no common secret: with one of them in a tree, no commit
 * could be made.
 */
async function takesSecrets(key: Uint8Array, { hpke }: CiphersuiteImpl): Promise<boolean> {
  try {
    const nothing = new Uint8Array();
    await hpke.seal(await hpke.importPublicKey(key), nothing, nothing);
    return true;
  } catch {
    return false;
  }
}

/**
 * Whether this device can open what is sealed to the new keys above its leaf. The author of a change can publish a key that does not belong to
 * the secret which they hand out: the members below could read this change, and not the next one, by an innocent author.
 */
export async function opensNewKeys(
  before: RatchetTree,
  { ratchetTree, privatePath }: Pick<ClientState, 'ratchetTree' | 'privatePath'>,
  { hpke }: CiphersuiteImpl,
): Promise<boolean> {
  const nothing = new Uint8Array();
  try {
    for (const [at, key] of Object.entries(privatePath.privateKeys)) {
      const node = ratchetTree[Number(at)];
      if (node?.nodeType !== 'parent' || node === before[Number(at)]) continue;
      const { enc, ct } = await hpke.seal(await hpke.importPublicKey(node.parent.hpkePublicKey), nothing, nothing);
      await hpke.open(await hpke.importPrivateKey(key), enc, ct, nothing);
    }
    return true;
  } catch {
    return false;
  }
}
