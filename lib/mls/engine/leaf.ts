import type { ClientState, Credential, RatchetTree } from 'ts-mls';
import { toHex } from '../../crypto/bytes.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { FormatError } from '../formats/canonical-reader.ts';
import {
  checkLeafBinding,
  type LeafBinding,
  leafBindingDigest,
  parseLeafBinding,
  splitLeafBinding,
} from '../formats/leaf-binding.ts';

/** The bindings that were read before. A leaf's credential is its whole signed binding, and trees are read again and again. */
const bindings = new WeakMap<Credential, LeafBinding>();

/** The binding of a leaf. It was checked when the leaf came into the tree. */
export function bindingOf(credential: Credential): LeafBinding {
  const known = bindings.get(credential);
  if (known) return known;
  if (credential.credentialType !== 'basic') throw new FormatError('Malformed');
  const binding = parseLeafBinding(splitLeafBinding(credential.identity).unsigned);
  bindings.set(credential, binding);
  return binding;
}

/**
 * Whether a credential is sound. Asked for every newcomer, for every update and, by a newcomer, for all members. So it does not depend on
 * the time: one member whose binding has run out would keep all others from joining.
 */
export async function isSoundCredential(credential: Credential, signatureKey: Uint8Array): Promise<boolean> {
  try {
    if (credential.credentialType !== 'basic') return false;
    const { unsigned, signature } = splitLeafBinding(credential.identity);
    const binding = bindingOf(credential);
    checkLeafBinding(binding, { now: binding.credential.created_at, revoked: [] });
    return (
      binding.signatureKey === toHex(signatureKey) &&
      verifyDigest(signature, leafBindingDigest(unsigned), binding.device)
    );
  } catch (error) {
    if (error instanceof FormatError) return false;
    throw error;
  }
}

/** Whether a binding is good at the time that a commit names: every member has to come to the same answer, whatever their clock says. */
export function isGoodAt(binding: LeafBinding, at: number): boolean {
  try {
    checkLeafBinding(binding, { now: at, revoked: [] });
    return true;
  } catch (error) {
    if (error instanceof FormatError) return false;
    throw error;
  }
}

/** The leaves by their place, counted without the nodes between. */
export const leavesOf = (tree: RatchetTree): Map<number, LeafBinding> =>
  new Map(
    tree.flatMap((node, index) =>
      node?.nodeType === 'leaf' ? [[index / 2, bindingOf(node.leaf.credential)] as const] : [],
    ),
  );

export const ownLeafOf = ({ privatePath, ratchetTree }: ClientState): LeafBinding | undefined =>
  leavesOf(ratchetTree).get(privatePath.leafIndex);

/** The leaf ids of all members but this device. */
export const othersIn = ({ privatePath, ratchetTree }: ClientState): string[] =>
  [...leavesOf(ratchetTree)].flatMap(([place, { leafId }]) => (place === privatePath.leafIndex ? [] : [leafId]));
