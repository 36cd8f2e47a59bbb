import type { CiphersuiteImpl, ClientConfig, ClientState, KeyPackage, PrivateKeyPackage, RatchetTree } from 'ts-mls';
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
import { verifyParentHashes } from 'ts-mls/parentHash.js';
import { pathToRoot } from 'ts-mls/pathSecrets.js';
import { mergePrivateKeyPaths, type PrivateKeyPath, toPrivateKeyPath } from 'ts-mls/privateKeyPath.js';
import { findLeafIndex } from 'ts-mls/ratchetTree.js';
import { createSecretTree } from 'ts-mls/secretTree.js';
import { treeHashRoot } from 'ts-mls/treeHash.js';
import { directPath, leafToNodeIndex, leafWidth, toLeafIndex, toNodeIndex } from 'ts-mls/treemath.js';
import { firstCommonAncestor } from 'ts-mls/updatePath.js';
import { decryptGroupInfo, decryptGroupSecrets, type Welcome } from 'ts-mls/welcome.js';
import { isSameBytes, wipe } from '../../crypto/bytes.ts';
import { isSoundCredential } from './leaf.ts';
import { isSoundTree } from './tree-rules.ts';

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
): Promise<ClientState> {
  const initKey = await suite.hpke.importPrivateKey(keys.initPrivateKey);
  const ref = await makeKeyPackageRef(keyPackage, suite.hash);
  const secrets = await decryptGroupSecrets(initKey, ref, welcome, suite.hpke);
  mustHold(secrets?.psks.length === 0);
  const { joinerSecret, pathSecret } = secrets;
  const noPsk = new Uint8Array(suite.kdf.size);
  const info = await decryptGroupInfo(welcome, joinerSecret, noPsk, suite);
  mustHold(info !== undefined);

  const { groupContext, confirmationTag } = info;
  const tree = ratchetTreeFromExtension(info);
  const own = tree && findLeafIndex(tree, keyPackage.leafNode);
  mustHold(tree !== undefined && own !== undefined);
  mustHold(groupContext.version === keyPackage.version && groupContext.cipherSuite === keyPackage.cipherSuite);
  mustHold(await isSigned(info, tree, suite));
  mustHold(await isWholeTree(tree, groupContext, suite));
  mustHold(await verifyGroupInfoConfirmationTag(info, joinerSecret, noPsk, suite));

  let privatePath: PrivateKeyPath = { leafIndex: own, privateKeys: { [leafToNodeIndex(own)]: keys.hpkePrivateKey } };
  if (pathSecret) {
    const above = firstCommonAncestor(tree, own, toLeafIndex(info.signer));
    const path = await toPrivateKeyPath(await pathToRoot(tree, above, pathSecret, suite.kdf), own, suite);
    privatePath = mergePrivateKeyPaths(path, privatePath);
  }
  const [keySchedule, encryptionSecret] = await deriveKeySchedule(joinerSecret, noPsk, groupContext, suite.kdf);
  const secretTree = await createSecretTree(leafWidth(tree.length), encryptionSecret, suite.kdf);
  wipe(encryptionSecret);
  wipe(joinerSecret);
  return {
    groupContext,
    ratchetTree: tree,
    privatePath,
    signaturePrivateKey: keys.signaturePrivateKey,
    confirmationTag,
    unappliedProposals: {},
    keySchedule,
    secretTree,
    historicalReceiverData: new Map(),
    groupActiveState: { kind: 'active' },
    clientConfig,
  };
}

function mustHold(holds: boolean): asserts holds {
  if (!holds) throw new Error('This Welcome does not lead into a group.');
}

async function isSigned(info: GroupInfo, tree: RatchetTree, { signature }: CiphersuiteImpl): Promise<boolean> {
  const signer = tree[2 * info.signer];
  return signer?.nodeType === 'leaf' && verifyGroupInfoSignature(info, signer.leaf.signaturePublicKey, signature);
}

async function isWholeTree(tree: RatchetTree, { groupId, treeHash }: GroupContext, suite: CiphersuiteImpl) {
  if (!isSoundTree(tree) || !isSameBytes(treeHash, await treeHashRoot(tree, suite.hash))) return false;
  for (const [at, node] of tree.entries()) {
    if (node && (node.nodeType === 'leaf') !== (at % 2 === 0)) return false;
    if (node?.nodeType === 'leaf' && !(await isSoundLeaf(node.leaf, at / 2, groupId, suite))) return false;
  }
  return areUnmergedKnown(tree) && verifyParentHashes(tree, suite.hash);
}

async function isSoundLeaf(leaf: LeafNode, at: number, groupId: Uint8Array, { signature }: CiphersuiteImpl) {
  const isOwnWord =
    leaf.leafNodeSource === 'key_package'
      ? await verifyLeafNodeSignatureKeyPackage({ ...leaf, leafNodeSource: 'key_package' }, signature)
      : await verifyLeafNodeSignature(leaf, groupId, at, signature);
  return isOwnWord && isSoundCredential(leaf.credential, leaf.signaturePublicKey);
}

/** A leaf that a node names as added since is below it, and all nodes between the two name it as well. */
function areUnmergedKnown(tree: RatchetTree): boolean {
  const width = leafWidth(tree.length);
  return tree.every((node, at) => {
    if (node?.nodeType !== 'parent') return true;
    return node.parent.unmergedLeaves.every((leaf) => {
      const place = leafToNodeIndex(toLeafIndex(leaf));
      const path = directPath(place, width);
      const above = path.indexOf(toNodeIndex(at));
      const between = path.slice(0, above);
      return (
        tree[place]?.nodeType === 'leaf' &&
        above >= 0 &&
        between.every((each) => {
          const below = tree[each];
          return below?.nodeType !== 'parent' || below.parent.unmergedLeaves.includes(leaf);
        })
      );
    });
  });
}
