import { type Capabilities, type CiphersuiteImpl, createCommit, type Extension, type Proposal } from 'ts-mls';
import { ratchetUntil } from 'ts-mls/secretTree.js';
import { concatBytes, isSameBytes, utf8 } from '../../crypto/bytes.ts';
import type { Device, World } from './engine-fixture.ts';
import type { Group, PendingCommit } from './group.ts';
import { othersIn } from './leaf.ts';
import { CONFIG, encryptText, envelopeOf } from './mls.ts';
import { mailboxOf, slotOf } from './outbox.ts';
import { decodeSnapshot, encodeSnapshot } from './snapshot.ts';
import { suite } from './welcome-fixture.ts';
import { numberBytes } from './witness-messages.ts';

/** What a member with an altered program can send. It is right in itself, and keeps none of this program's rules. */

/** What a device has stored of its group. */
type Member = Pick<Device, 'stored'>;

export function groupOn({ stored }: Member): Group {
  const { group } = decodeSnapshot(stored?.plaintext.slice() ?? new Uint8Array());
  if (!group) throw new Error('This device is in no group.');
  return group;
}

export type Forged = {
  readonly proposals?: Proposal[];
  readonly identity?: Uint8Array;
  readonly capabilities?: Partial<Capabilities>;
  readonly extensions?: Extension[];
  /** The key with which others encrypt for this leaf from then on. */
  readonly encryptionKey?: Uint8Array;
  /** The key that is published for the node above this leaf, in place of the one whose secret the others get. */
  readonly parentKey?: Uint8Array;
  /** The secrets of the next epoch that belong to these keys are sealed to another one. */
  readonly leftOut?: readonly Uint8Array[];
};

type Forgery = Pick<PendingCommit, 'envelope' | 'next'>;

/** Puts a commit into the slot of the member's epoch. */
export async function forgeCommit(
  member: Member,
  { box, now }: Pick<World, 'box' | 'now'>,
  forged: Forged,
): Promise<Forgery> {
  const { proposals = [], identity, capabilities, extensions } = forged;
  const { state, places, attempt } = groupOn(member);
  const at = 2 * state.privatePath.leafIndex;
  const node = state.ratchetTree[at];
  if (node?.nodeType !== 'leaf') throw new Error('This device has no leaf.');
  const { leaf } = node;
  const credential = identity ? ({ credentialType: 'basic', identity } as const) : leaf.credential;
  const told = { capabilities: { ...leaf.capabilities, ...capabilities }, extensions: extensions ?? leaf.extensions };
  state.ratchetTree[at] = { nodeType: 'leaf', leaf: { ...leaf, ...told, credential } };
  const options = { extraProposals: proposals, authenticatedData: numberBytes(BigInt(now)) };
  const { commit, newState: next } = await createCommit({ state, cipherSuite: alteredSuite(forged) }, options);
  const envelope = envelopeOf(commit);
  box.depositSlot(slotOf(places), attempt, envelope);
  return { envelope, next };
}

/** Lets the author of such a commit follow it as their own. */
export function keepForged(member: Member, { envelope, next }: Forgery): void {
  const { stored } = member;
  if (!stored) throw new Error('This device is in no group.');
  const session = decodeSnapshot(stored.plaintext.slice());
  const change = { type: 'Update', binding: new Uint8Array() } as const;
  const group = { ...groupOn(member), pending: { change, envelope, next, welcome: null } };
  member.stored = { ...stored, plaintext: encodeSnapshot({ ...session, group }) };
}

function alteredSuite({ encryptionKey, parentKey, leftOut = [] }: Forged): CiphersuiteImpl {
  const { hpke } = suite;
  const published = [encryptionKey, parentKey];
  return {
    ...suite,
    hpke: {
      ...hpke,
      /** The first key that a commit makes is that of its author's leaf, and the next ones are those above it. */
      async deriveKeyPair(secret) {
        const pair = await hpke.deriveKeyPair(secret);
        const key = published.shift();
        return key ? { ...pair, publicKey: await hpke.importPublicKey(key) } : pair;
      },
      async importPublicKey(key) {
        if (!leftOut.some((each) => isSameBytes(key, each))) return hpke.importPublicKey(key);
        return (await hpke.deriveKeyPair(new Uint8Array(32))).publicKey;
      },
    },
  };
}

export function encryptionKeyOf(member: Member): Uint8Array {
  const { state } = groupOn(member);
  const node = state.ratchetTree[2 * state.privatePath.leafIndex];
  return node?.nodeType === 'leaf' ? node.leaf.hpkePublicKey : new Uint8Array();
}

/** All keys to which others can seal what this member opens. Some of them are those of other members, too. */
export function keysFor(member: Member): readonly Uint8Array[] {
  const { ratchetTree, privatePath } = groupOn(member).state;
  return Object.keys(privatePath.privateKeys).flatMap((at) => {
    const node = ratchetTree[Number(at)];
    if (!node) return [];
    return [node.nodeType === 'leaf' ? node.leaf.hpkePublicKey : node.parent.hpkePublicKey];
  });
}

/** Writes texts to all others, each under a number of the author's choice. The first one takes the key that lies so many steps ahead. */
export async function forgeTexts(
  member: Member,
  { box }: Pick<World, 'box'>,
  texts: readonly (readonly [number: bigint, text: string])[],
  stepsAhead = 0,
): Promise<void> {
  const { state: present, places } = groupOn(member);
  const at = 2 * present.privatePath.leafIndex;
  const node = present.secretTree[at];
  if (!node) throw new Error('This device has no keys.');
  const retention = { ...CONFIG.keyRetentionConfig, retainKeysForGenerations: 1 };
  const [application] = await ratchetUntil(
    node.application,
    node.application.generation + stepsAhead,
    retention,
    suite.kdf,
  );
  let state = { ...present, secretTree: present.secretTree.with(at, { ...node, application }) };
  for (const [number, text] of texts) {
    const sealed = await encryptText(state, concatBytes(numberBytes(number), utf8(text)));
    state = sealed.state;
    for (const leafId of othersIn(state)) box.deposit(mailboxOf(places, leafId), sealed.envelope);
  }
}
