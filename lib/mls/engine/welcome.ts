/*
 * Opens a Welcome with a newcomer's private keys and builds the client state with which they take
 * part in the group. Control runs one way through `openWelcome`: the secrets open the group info,
 * the group info brings the tree, and signature, tree and confirmation tag are checked before the
 * keys above the leaf and the key schedule are derived. A failed check throws through `mustHold`,
 * so no half-made state is returned. Places are counted in two ways here: leaf n stands at index
 * 2n of the tree.
 */
import type { CiphersuiteImpl, ClientConfig, ClientState, KeyPackage, PrivateKeyPackage, RatchetTree } from 'ts-mls';
import { deriveSecret } from 'ts-mls/crypto/kdf.js';
import type { GroupContext } from 'ts-mls/groupContext.js';
import {
  type GroupInfo,
  ratchetTreeFromExtension,
  verifyGroupInfoConfirmationTag,
  verifyGroupInfoSignature,
} from 'ts-mls/groupInfo.js';
import { makeKeyPackageRef } from 'ts-mls/keyPackage.js';
import { deriveKeySchedule } from 'ts-mls/keySchedule.js';
import { type LeafNode, verifyLeafNodeSignature, verifyLeafNodeSignatureKeyPackage } from 'ts-mls/leafNode.js';
import { findLeafIndex } from 'ts-mls/ratchetTree.js';
import { createSecretTree } from 'ts-mls/secretTree.js';
import { treeHashRoot } from 'ts-mls/treeHash.js';
import { directPath, type LeafIndex, leafToNodeIndex, leafWidth } from 'ts-mls/treemath.js';
import { decryptGroupInfo, decryptGroupSecrets, type Welcome } from 'ts-mls/welcome.js';
import { isSameBytes, wipe } from '../../crypto/bytes.ts';
import { isSoundCredential } from './leaf.ts';
import { areParentKeysProven } from './parent-keys.ts';
import { isSoundTree } from './tree-rules.ts';

export type Joined = {
  readonly state: ClientState;
  /** The place of the member who has sent the Welcome. */
  readonly sender: number;
};

/**
 * How a newcomer gets into a group (RFC 9420, 12.4.3.1). The library's own way refuses sound trees: it wants all nodes above a leaf that
 * was added lately to name the same such leaves, and those that were renewed since name none.
 */
export async function openWelcome(
  welcome: Welcome,
  keyPackage: KeyPackage,
  keys: PrivateKeyPackage,
  suite: CiphersuiteImpl,
  clientConfig: ClientConfig,
): Promise<Joined> {
  const initKey = await suite.hpke.importPrivateKey(keys.initPrivateKey);
  const ref = await makeKeyPackageRef(keyPackage, suite.hash);
  const secrets = await decryptGroupSecrets(initKey, ref, welcome, suite.hpke);
  // Also refuses a Welcome without an entry for this key package, since undefined is not 0. With
  // no pre-shared keys named, `noPsk` below is the right input.
  mustHold(secrets?.psks.length === 0);
  const { joinerSecret, pathSecret } = secrets;
  const noPsk = new Uint8Array(suite.kdf.size);
  const info = await decryptGroupInfo(welcome, joinerSecret, noPsk, suite);
  mustHold(info !== undefined);

  const { groupContext, confirmationTag } = info;
  const tree = ratchetTreeFromExtension(info);
  const own = tree && findLeafIndex(tree, keyPackage.leafNode);
  // Compared with undefined because leaf 0 is a valid place.
  mustHold(tree !== undefined && own !== undefined);
  mustHold(groupContext.version === keyPackage.version && groupContext.cipherSuite === keyPackage.cipherSuite);
  // The signer's key is taken from the tree in this same info, so the signature and the tree check
  // after it belong together.
  mustHold(await isSigned(info, tree, suite));
  mustHold(await isWholeTree(tree, groupContext, suite));
  mustHold(await verifyGroupInfoConfirmationTag(info, joinerSecret, noPsk, suite));

  const keysAbove = await openKeysAbove(tree, own, pathSecret, suite);
  const privateKeys = { ...keysAbove, [leafToNodeIndex(own)]: keys.hpkePrivateKey };
  const [keySchedule, encryptionSecret] = await deriveKeySchedule(joinerSecret, noPsk, groupContext, suite.kdf);
  const secretTree = await createSecretTree(leafWidth(tree.length), encryptionSecret, suite.kdf);
  wipe(encryptionSecret);
  // Not earlier: the group info, the confirmation tag and the key schedule all needed it.
  wipe(joinerSecret);
  const state: ClientState = {
    groupContext,
    ratchetTree: tree,
    privatePath: { leafIndex: own, privateKeys },
    signaturePrivateKey: keys.signaturePrivateKey,
    confirmationTag,
    unappliedProposals: {},
    keySchedule,
    secretTree,
    historicalReceiverData: new Map(),
    groupActiveState: { kind: 'active' },
    clientConfig,
  };
  return { state, sender: info.signer };
}

/**
 * Gives one message for all faults, and narrows the types for the lines after it, such as those of
 * `secrets` and `info`.
 */
function mustHold(holds: boolean): asserts holds {
  if (!holds) throw new Error('This Welcome does not lead into a group.');
}

/**
 * Opens the keys above the newcomer. The admin who let them in may have made new keys for the nodes above their own leaf: they send the
 * secret of the lowest one that is above the newcomer too, and the others follow from it. All older nodes name the newcomer as added since.
 */
async function openKeysAbove(
  tree: RatchetTree,
  own: LeafIndex,
  lowest: Uint8Array | undefined,
  suite: CiphersuiteImpl,
) {
  const { hpke, kdf } = suite;
  const keys: Record<number, Uint8Array> = {};
  let secret = lowest;
  // Goes from the lowest node to the root, which the chain of secrets depends on. For leaf 3 of 8,
  // at index 6, that is 5, 3, 7.
  for (const at of directPath(leafToNodeIndex(own), leafWidth(tree.length))) {
    const node = tree[at];
    // The secret is not moved on for a node that is passed over: it belongs to the next one whose
    // key the newcomer should know.
    if (node?.nodeType !== 'parent' || node.parent.unmergedLeaves.includes(own)) continue;
    mustHold(secret !== undefined);
    const { publicKey, privateKey } = await hpke.deriveKeyPair(await deriveSecret(secret, 'node', kdf));
    // A wrong secret still yields a key pair, so it shows only in this comparison.
    mustHold(isSameBytes(await hpke.exportPublicKey(publicKey), node.parent.hpkePublicKey));
    keys[at] = await hpke.exportPrivateKey(privateKey);
    // If nodes 3 and 7 both have new keys, the secret that was sent opens 3 and this one opens 7.
    secret = await deriveSecret(secret, 'path', kdf);
  }
  return keys;
}

async function isSigned(info: GroupInfo, tree: RatchetTree, { signature }: CiphersuiteImpl): Promise<boolean> {
  const signer = tree[2 * info.signer];
  return signer?.nodeType === 'leaf' && verifyGroupInfoSignature(info, signer.leaf.signaturePublicKey, signature);
}

async function isWholeTree(tree: RatchetTree, { groupId, treeHash }: GroupContext, suite: CiphersuiteImpl) {
  if (!isSoundTree(tree) || !isSameBytes(treeHash, await treeHashRoot(tree, suite.hash))) return false;
  for (const [at, node] of tree.entries()) {
    // Kind and index must agree before the next line, where `at / 2` is taken as a leaf's place.
    if (node && (node.nodeType === 'leaf') !== (at % 2 === 0)) return false;
    if (node?.nodeType === 'leaf' && !(await isSoundLeaf(node.leaf, at / 2, groupId, suite))) return false;
  }
  return areParentKeysProven(tree, suite.hash);
}

async function isSoundLeaf(leaf: LeafNode, at: number, groupId: Uint8Array, { signature }: CiphersuiteImpl) {
  // A leaf from a key package was signed without a group; the others are signed together with
  // their group and place, so their signatures do not hold elsewhere.
  const isOwnWord =
    leaf.leafNodeSource === 'key_package'
      ? await verifyLeafNodeSignatureKeyPackage({ ...leaf, leafNodeSource: 'key_package' }, signature)
      : await verifyLeafNodeSignature(leaf, groupId, at, signature);
  return isOwnWord && isSoundCredential(leaf.credential, leaf.signaturePublicKey);
}
