/*
 * Lets a newcomer join the recorded groups and compares epoch authenticators, then offers them
 * changed Welcomes that must be refused. A `Harm` goes through `forgeWelcome`, which applies it to
 * the opened Welcome and seals that again; `join` must then reject. The small functions before the
 * table find a node or spoil a field in place, and those that look for a node throw if it is not
 * there.
 */
import { type ClientState, decodeMlsMessage, emptyPskIndex, processPrivateMessage } from 'ts-mls';
import { type LeafNodeKeyPackage, signLeafNodeKeyPackage } from 'ts-mls/leafNode.js';
import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { altered } from './engine-fixture.ts';
import { createLeafKeys } from './mls.ts';
import { forgeWelcome, type Harm, type Invited, readVector, suite } from './welcome-fixture.ts';

const authenticatorOf = ({ keySchedule }: ClientState) => toHex(keySchedule.epochAuthenticator);

test.each(['withNewKeys', 'withOldKeys'] as const)('another implementation lets a newcomer in, %s', async (name) => {
  const { join, welcome, authenticator, commit, nextAuthenticator } = readVector(name);
  const state = await join(welcome);
  expect(authenticatorOf(state)).toBe(authenticator);

  const [message] = decodeMlsMessage(commit, 0) ?? [];
  if (message?.wireformat !== 'mls_private_message') throw new Error('This vector has no commit.');
  // The recorded commit is read with the joined state itself, so wrong message secrets in that
  // state would show here even though the first authenticator was right.
  const { newState } = await processPrivateMessage(state, message.privateMessage, emptyPskIndex, suite);
  expect(authenticatorOf(newState)).toBe(nextAuthenticator);
});

function parentAt({ tree }: Invited, at: number) {
  const node = tree[at];
  if (node?.nodeType !== 'parent') throw new Error('There is no such node.');
  return node.parent;
}

function addedLeaf({ tree }: Invited) {
  // Leaf n stands at index 2n, so this is leaf 1.
  const node = tree[2];
  if (node?.nodeType !== 'leaf') throw new Error('There is no such leaf.');
  return node.leaf as LeafNodeKeyPackage;
}

function spoil<Field extends string>(owner: { [each in Field]: Uint8Array | undefined }, field: Field): void {
  // A field that is undefined stays so, and then nothing has been changed.
  owner[field] = owner[field] && altered(owner[field], 0);
}

/** Lets a node say of other members than it should that they were added since. */
const withAdded = (at: number, unmergedLeaves: number[]): Harm => ({
  tree: (given) => Object.assign(parentAt(given, at), { unmergedLeaves }),
});

/**
 * The newcomer is leaf 3 of 6. Leaves 1 and 3 were added after the keys above them were made:
 *
 *     node 7 {1,3}
 *       node 3 {1,3}
 *         leaves 0, 1, 2, 3
 *       node 9
 *         leaves 4, 5
 */
const HARMS: Record<string, Harm> = {
  'names the tree of another group': { context: ({ info }) => spoil(info.groupContext, 'treeHash') },
  'is not confirmed by its secrets': { info: ({ info }) => spoil(info, 'confirmationTag') },
  'is signed by another member': { info: ({ info }) => Object.assign(info, { signer: info.signer === 0 ? 1 : 0 }) },
  'is for another package': { info: (given) => spoil(given, 'newMember') },
  'has no place for the newcomer': { tree: ({ tree }) => tree.fill(undefined, 6, 7) },
  'has a member who did not sign for it': { tree: (given) => spoil(addedLeaf(given), 'signature') },
  'has a member whose name somebody else took': {
    tree: async (given) => {
      const { publicKey, signKey } = await createLeafKeys();
      const leaf = { ...addedLeaf(given), signaturePublicKey: publicKey };
      // Signed again with the new key, so the leaf's own signature holds. What is left to notice
      // is a credential that was made for another key.
      given.tree[2] = { nodeType: 'leaf', leaf: await signLeafNodeKeyPackage(leaf, signKey, suite.signature) };
    },
  },
  'has a key that nobody below it made': { tree: (given) => spoil(parentAt(given, 9), 'hpkePublicKey') },
  'has a key that another one does not prove': { tree: (given) => spoil(parentAt(given, 3), 'parentHash') },
  'hides that somebody does not know a key': withAdded(7, [3]),
  'hides that the newcomer does not know a key': withAdded(7, [1]),
  'says of somebody who knows a key that they do not': withAdded(7, [1, 2, 3]),
  'names somebody below a node who is beside it': withAdded(9, [1]),
  'names an empty place': withAdded(7, [1, 3, 6]),
  'names a place outside the tree': withAdded(7, [1, 3, 1000]),
  'has thousands of empty places': {
    tree: (given) => {
      const { tree } = given;
      // Leaf 3 is about to be emptied, and a node that still named it could be refused for that
      // instead.
      for (const at of [3, 7]) parentAt(given, at).unmergedLeaves = [1];
      const [newcomer] = tree.splice(6, 1, undefined);
      // The length before is odd, so 4081 more put the newcomer at an even index, where leaves
      // stand: for 15 nodes, 15 + 4081 = 4096.
      tree.push(...Array.from({ length: 4081 }, () => undefined), newcomer);
    },
  },
};

test('a guest does not follow an inviter into a group that', async () => {
  const vector = readVector('withOldKeys');
  // Without any change the rebuilt Welcome must work, or the refusals below would prove nothing.
  expect(authenticatorOf(await vector.join(await forgeWelcome(vector, {})))).toBe(vector.authenticator);
  for (const [name, harm] of Object.entries(HARMS)) {
    // Made outside the `expect`, so a harm that fails to build breaks the test and does not count
    // as a refusal.
    const envelope = await forgeWelcome(vector, harm);
    await expect(vector.join(envelope), name).rejects.toThrow();
  }
});

test('a newcomer gets all keys above their leaf, and no others', async () => {
  const vector = readVector('withNewKeys');
  // Both act after the confirmation tag is made and leave the group info as it was, so what can go
  // wrong is the opening of the keys above the leaf.
  const harms: Harm[] = [
    { info: ({ secrets }) => spoil(secrets, 'pathSecret') },
    { info: ({ secrets }) => Object.assign(secrets, { pathSecret: undefined }) },
  ];
  for (const harm of harms) await expect(vector.join(await forgeWelcome(vector, harm))).rejects.toThrow();
});
