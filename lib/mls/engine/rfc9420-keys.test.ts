/*
 * Runs recorded JSON vectors through the library's functions for trees, update paths, messages and
 * Welcomes, and through this program's areParentKeysProven and decryptText. The tests go over the
 * entries of their vector file, decode the hex and compare the outcome with the recorded values; a
 * vector that does not decode as expected throws instead of being skipped. The tests share only
 * the suite, the small helpers and the replaced bindingOf, so they can run in any order.
 */
import { type ClientState, decodeMlsMessage, type GroupContext, type MLSMessage, type RatchetTree } from 'ts-mls';
import { decodeCommit } from 'ts-mls/commit.js';
import { applyUpdatePathSecret } from 'ts-mls/createCommit.js';
import { verifyGroupInfoConfirmationTag, verifyGroupInfoSignature } from 'ts-mls/groupInfo.js';
import { makeKeyPackageRef } from 'ts-mls/keyPackage.js';
import { unprotectPrivateMessage } from 'ts-mls/messageProtection.js';
import { getCommitSecret, pathToPathSecrets } from 'ts-mls/pathSecrets.js';
import { toPrivateKeyPath } from 'ts-mls/privateKeyPath.js';
import { decodeProposal } from 'ts-mls/proposal.js';
import { decodeRatchetTree, resolution } from 'ts-mls/ratchetTree.js';
import { createSecretTree } from 'ts-mls/secretTree.js';
import { treeHash, treeHashRoot } from 'ts-mls/treeHash.js';
import { toLeafIndex, toNodeIndex } from 'ts-mls/treemath.js';
import { applyUpdatePath, decodeUpdatePath } from 'ts-mls/updatePath.js';
import { decryptGroupInfo, decryptGroupSecrets } from 'ts-mls/welcome.js';
import { expect, test, vi } from 'vitest';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { CONFIG, decryptText, envelopeOf } from './mls.ts';
import { areParentKeysProven } from './parent-keys.ts';
import protection from './rfc9420-vectors/message-protection.json' with { type: 'json' };
import trees from './rfc9420-vectors/tree-validation.json' with { type: 'json' };
import updates from './rfc9420-vectors/treekem.json' with { type: 'json' };
import welcomes from './rfc9420-vectors/welcome.json' with { type: 'json' };
import { suite } from './welcome-fixture.ts';

/** Trees, keys and messages of other programs, from the test vectors of RFC 9420's working group. */

vi.mock('./leaf.ts', async (original) => ({
  ...(await original<object>()),
  // The leaves made up in the message test hold a signature key and no credential, so there is
  // nothing to read a real binding from. Every leaf gets this one fixed answer.
  bindingOf: () => ({ leafId: 'a member' }),
}));

const { hash, hpke, kdf } = suite;

/**
 * A failed decode and a message of another kind end in the same error, because `?? []` leaves
 * `message` undefined. The cast is sound only after the comparison above it, since TypeScript does
 * not narrow by a generic `format`.
 */
function messageIn<Format extends MLSMessage['wireformat']>(bytes: string, format: Format) {
  const [message] = decodeMlsMessage(fromHex(bytes), 0) ?? [];
  if (message?.wireformat !== format) throw new Error(`This vector has no ${format}.`);
  return message as Extract<MLSMessage, { readonly wireformat: Format }>;
}

function treeIn(bytes: string): RatchetTree {
  const [tree] = decodeRatchetTree(fromHex(bytes), 0) ?? [];
  if (!tree) throw new Error('This vector has no tree.');
  return tree;
}

type Named = { readonly group_id: string; readonly epoch: number; readonly confirmed_transcript_hash: string };

/**
 * The tree hash comes in separately: the update test computes it from the changed tree, while the
 * message test takes it from its vector. The parameter hides the imported function of the same
 * name in here.
 */
const contextOf = (named: Named, treeHash: Uint8Array): GroupContext => ({
  version: 'mls10',
  cipherSuite: suite.name,
  groupId: fromHex(named.group_id),
  epoch: BigInt(named.epoch),
  treeHash,
  confirmedTranscriptHash: fromHex(named.confirmed_transcript_hash),
  extensions: [],
});

test('the trees of other programs are sound', async () => {
  for (const { tree: bytes, tree_hashes: hashes, resolutions } of trees) {
    const tree = treeIn(bytes);
    expect(await areParentKeysProven(tree, hash)).toBe(true);
    // The place in the list is the node index, not the leaf index: entry 0 is the first leaf, 1
    // the parent above it, 2 the second leaf.
    for (const [at, expected] of hashes.entries()) {
      expect(toHex(await treeHash(tree, toNodeIndex(at), hash))).toBe(expected);
      expect(resolution(tree, toNodeIndex(at))).toEqual(resolutions[at]);
    }
  }
});

test('each member finds the secret that another program has sealed for them', async () => {
  for (const group of updates) {
    const before = treeIn(group.ratchet_tree);
    for (const { sender, update_path: bytes, path_secrets: secrets, ...expected } of group.update_paths) {
      const [path] = decodeUpdatePath(fromHex(bytes), 0) ?? [];
      if (!path) throw new Error('This vector has no path.');
      // Each path is applied to `before`, not to the outcome of the path that was tested before
      // it.
      const after = await applyUpdatePath(before, toLeafIndex(sender), path, hash);
      const hashAfter = await treeHashRoot(after, hash);
      expect(toHex(hashAfter)).toBe(expected.tree_hash_after);
      expect(await areParentKeysProven(after, hash)).toBe(true);

      for (const { index, encryption_priv: key, path_secrets: known } of group.leaves_private) {
        // The sender made the path, so it holds no sealed secret for them to find.
        if (index === sender) continue;
        const above = known.map(({ node, path_secret: secret }) => ({
          nodeIndex: node,
          secret: fromHex(secret),
          sendTo: [],
        }));
        const { privateKeys } = await toPrivateKeyPath(pathToPathSecrets(above), index, suite);
        // Leaf n sits at node 2n, so member 3 has their own key at node 6. It is spread in last
        // and wins over a derived key at the same node.
        const own = { leafIndex: index, privateKeys: { ...privateKeys, [2 * index]: fromHex(key) } };
        // Path secrets are sealed under the context that already has the new tree's hash. With the
        // hash from before the path, decryption would fail.
        const context = contextOf(group, hashAfter);
        const found = await applyUpdatePathSecret(after, own, toLeafIndex(sender), context, path, [], suite);
        expect(toHex(found.pathSecret)).toBe(secrets[index]);
        // Members may find their secret at different nodes of the sender's path. From there each
        // derives upwards to the root, and all have to end at the same recorded commit secret.
        const commitSecret = await getCommitSecret(after, found.nodeIndex, found.pathSecret, kdf);
        expect(toHex(commitSecret)).toBe(expected.commit_secret);
      }
    }
  }
});

test('the messages of other programs are read', async () => {
  for (const vector of protection) {
    const groupContext = contextOf(vector, fromHex(vector.tree_hash));
    const secretTree = await createSecretTree(2, fromHex(vector.encryption_secret), kdf);
    const leaf = { nodeType: 'leaf', leaf: { signaturePublicKey: fromHex(vector.signature_pub) } };
    // Two leaves at nodes 0 and 2 with a blank parent at 1, to match the two leaves of the secret
    // tree. Both carry the same signature key, so the signature can be checked whichever of them
    // is the sender.
    const ratchetTree = [leaf, undefined, leaf] as unknown as RatchetTree;
    const senderDataSecret = fromHex(vector.sender_data_secret);
    const keys = { groupContext, secretTree, ratchetTree, keySchedule: { senderDataSecret } };
    // Only some fields of a client state are filled in, and the cast hides the gaps from the
    // compiler. If decryptText comes to read another field, this has to supply it.
    const state = { ...keys, historicalReceiverData: new Map(), clientConfig: CONFIG } as unknown as ClientState;

    const text = await decryptText(state, envelopeOf(messageIn(vector.application_priv, 'mls_private_message')));
    expect(toHex(text?.content ?? new Uint8Array())).toBe(vector.application);

    // Proposals and commits go straight to the library. Each call starts from the secret tree made
    // above and keeps nothing of the result but the content.
    const read = async (bytes: string) => {
      const { privateMessage } = messageIn(bytes, 'mls_private_message');
      const { keyRetentionConfig } = CONFIG;
      const given = [secretTree, ratchetTree, groupContext, keyRetentionConfig, suite] as const;
      return (await unprotectPrivateMessage(senderDataSecret, privateMessage, ...given)).content.content;
    };
    const [proposal] = decodeProposal(fromHex(vector.proposal), 0) ?? [];
    expect(await read(vector.proposal_priv)).toMatchObject({ contentType: 'proposal', proposal });
    const [commit] = decodeCommit(fromHex(vector.commit), 0) ?? [];
    expect(await read(vector.commit_priv)).toMatchObject({ contentType: 'commit', commit });
  }
});

test('the Welcome of another program opens for the package that it is for', async () => {
  for (const vector of welcomes) {
    const { welcome } = messageIn(vector.welcome, 'mls_welcome');
    const { keyPackage } = messageIn(vector.key_package, 'mls_key_package');
    const initKey = await hpke.importPrivateKey(fromHex(vector.init_priv));
    // A Welcome can hold secrets for several newcomers. The reference, a hash of the key package,
    // picks the entry that this init key can open.
    const secrets = await decryptGroupSecrets(initKey, await makeKeyPackageRef(keyPackage, hash), welcome, hpke);
    if (!secrets) throw new Error('This Welcome has no secrets.');
    // As long as the KDF's output. Opening the group info and checking its tag both derive from
    // the joiner secret and this value, so both must be given the same one.
    const noPsk = new Uint8Array(kdf.size);
    const info = await decryptGroupInfo(welcome, secrets.joinerSecret, noPsk, suite);
    if (!info) throw new Error('This Welcome names no group.');
    expect(await verifyGroupInfoSignature(info, fromHex(vector.signer_pub), suite.signature)).toBe(true);
    expect(await verifyGroupInfoConfirmationTag(info, secrets.joinerSecret, noPsk, suite)).toBe(true);
  }
});
