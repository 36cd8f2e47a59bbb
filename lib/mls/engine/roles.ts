import type { Credential, Extension, GroupContext, Proposal, RatchetTree } from 'ts-mls';
import { concatBytes, fromHex, isSameBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { LeafBinding } from '../formats/leaf-binding.ts';
import { bindingOf, isGoodAt, leavesOf } from './leaf.ts';

/**
 * The rules by which a group may change. The admins stand in it, by their leaves. Every member judges every commit by these rules, and only
 * by data that all of them have: a member who came to another answer would be out of the group.
 */

/** The number of the extension that names the admins, from the range that RFC 9420 leaves for private use. */
export const ADMINS_EXTENSION = 0xf5a1;

const LABEL = utf8('quendle.group-admins.v1');
const KEY_BYTES = 32;
const MOST_ADMINS = 64;

type Before = { readonly groupContext: GroupContext; readonly ratchetTree: RatchetTree };

export const adminsExtension = (leafIds: readonly string[]): Extension => ({
  extensionType: ADMINS_EXTENSION,
  extensionData: concatBytes(...leafIds.toSorted().map(fromHex)),
});

/**
 * The admins' leaves, in ascending order. The group still names admins who were removed since: a commit that removes a member cannot change
 * its extensions as well, since the library then encrypts the new keys for a group that has the old ones.
 */
export function adminsOf({ groupContext, ratchetTree }: Before): readonly string[] {
  const leafIds = new Set(Array.from(leavesOf(ratchetTree).values(), ({ leafId }) => leafId));
  return namedAdmins(groupContext).filter((leafId) => leafIds.has(leafId));
}

const namedAdmins = ({ extensions }: GroupContext): readonly string[] => readAdmins(extensions) ?? [];

export const adminSetCommitment = (leafIds: readonly string[]): string =>
  toHex(sha256(concatBytes(LABEL, ...leafIds.map(fromHex))));

/** Null for anything but one list of admins, each once and in order. */
function readAdmins(extensions: readonly Extension[]): readonly string[] | null {
  const [only, second] = extensions;
  if (second || only?.extensionType !== ADMINS_EXTENSION) return null;
  const { length } = only.extensionData;
  if (length === 0 || length % KEY_BYTES !== 0 || length > MOST_ADMINS * KEY_BYTES) return null;
  const leafIds = Array.from({ length: length / KEY_BYTES }, (_, at) =>
    toHex(only.extensionData.subarray(at * KEY_BYTES, (at + 1) * KEY_BYTES)),
  );
  return leafIds.every((leafId, at) => at === 0 || leafId > (leafIds[at - 1] ?? '')) ? leafIds : null;
}

/** Whether the member at this place may change the group so. `at` is the time that the commit names. */
export function mayChange(before: Before, sender: number, proposals: readonly Proposal[], at: number): boolean {
  const leaves = leavesOf(before.ratchetTree);
  const author = leaves.get(sender);
  if (!author) return false;
  if (proposals.length === 0) return true; // new keys, and perhaps a new binding, for the member itself
  if (!adminsOf(before).includes(author.leafId)) return false;

  const named = namedAdmins(before.groupContext);
  let admins = named;
  const newcomers: LeafBinding[] = [];
  for (const proposal of proposals) {
    if (proposal.proposalType === 'add') newcomers.push(bindingOf(proposal.add.keyPackage.leafNode.credential));
    else if (proposal.proposalType === 'remove') leaves.delete(proposal.remove.removed);
    else if (proposal.proposalType === 'group_context_extensions') {
      const next = readAdmins(proposal.groupContextExtensions.extensions);
      if (!next) return false;
      admins = next;
    } else return false;
  }
  const all = [...leaves.values(), ...newcomers];
  const leafIds = new Set(all.map(({ leafId }) => leafId));
  return (
    leafIds.size === all.length &&
    // a former admin comes back without that right
    newcomers.every((newcomer) => !named.includes(newcomer.leafId) && isWelcome(newcomer, author, at)) &&
    admins.some((admin) => leafIds.has(admin)) &&
    (admins === named || admins.every((admin) => leafIds.has(admin)))
  );
}

/** A group has one home server. */
const isWelcome = (newcomer: LeafBinding, { homeBox }: LeafBinding, at: number): boolean =>
  newcomer.homeBox === homeBox && isGoodAt(newcomer, at);

/** Whether a member may go on under another binding: only as the same person, with the same device. */
export function mayRenew(from: Credential, to: Credential, at: number): boolean {
  if (isSameCredential(from, to)) return true;
  const [old, next] = [bindingOf(from), bindingOf(to)];
  return (
    next.leafId === old.leafId &&
    next.device === old.device &&
    next.homeBox === old.homeBox &&
    next.credential.pubkey === old.credential.pubkey &&
    isGoodAt(next, at)
  );
}

const isSameCredential = (one: Credential, other: Credential): boolean =>
  one.credentialType === 'basic' && other.credentialType === 'basic' && isSameBytes(one.identity, other.identity);
