import type { ClientState, EpochReceiverData, GenerationSecret, GroupState } from 'ts-mls';
import { decodeGroupStateWithoutTree, groupStateEncoderWithoutTree } from 'ts-mls/clientState.js';
import { encode } from 'ts-mls/codec/tlsEncoder.js';
import { decodeGroupContext, type GroupContext, groupContextEncoder } from 'ts-mls/groupContext.js';
import { decodeKeyPackage, keyPackageEncoder } from 'ts-mls/keyPackage.js';
import {
  decodeGenerationSecret,
  decodeSecretTree,
  generationSecretEncoder,
  secretTreeEncoder,
} from 'ts-mls/secretTree.js';
import { big, bytes, type Codec, count, flag, hex, list, oneOf, optional, record, text, whole } from './codec.ts';
import { engineError } from './engine-error.ts';
import type {
  Change,
  EndedEpoch,
  Group,
  IssuedInvitation,
  Joining,
  LeftEpoch,
  Newcomer,
  PendingCommit,
  SessionState,
  Split,
  WaitingText,
  WaitingWelcome,
} from './group.ts';
import { CONFIG } from './mls.ts';
import { createTreeTable, treeAt, treePlaces, treeTable } from './tree-table.ts';
import type { PackageRoute } from './types.ts';

/**
 * A session as bytes: its MLS states, with each node of their trees once, and all that waits. After that comes what is known of
 * old epochs and their members, which version 1 did not have.
 */

const VERSION = 2;
const VERSIONS = [1, VERSION];

type KeptState = { readonly keys: GroupState; readonly tree: readonly number[] };
type KeptEpoch = Pick<EpochReceiverData, 'secretTree' | 'senderDataSecret' | 'groupContext'> & {
  readonly tree: readonly number[];
};
type KeptGroup = Omit<Group, 'state' | 'pending' | 'seen' | keyof KeptOldEpochs> & {
  readonly state: KeptState;
  readonly epochs: readonly KeptEpoch[];
  readonly pending: (Omit<PendingCommit, 'next'> & { readonly next: KeptState }) | null;
  readonly seen: readonly { readonly leafId: string; readonly highest: number; readonly mask: string }[];
};
type KeptOldEpochs = Pick<Group, 'left' | 'split'> & {
  readonly heard: readonly { readonly leafId: string; readonly epoch: bigint }[];
};
type KeptSession = Omit<SessionState, 'group'> & { readonly group: KeptGroup | null };

const state = record<KeptState>({
  keys: [groupStateEncoderWithoutTree, decodeGroupStateWithoutTree([])],
  tree: treePlaces,
});

const groupContext: Codec<GroupContext> = [groupContextEncoder, decodeGroupContext];

const route = record<PackageRoute>({
  packageId: hex,
  welcomeMailbox: hex,
  homeBox: hex,
  leafId: hex,
  expiresAt: whole,
});

const change = oneOf<Change>({
  Add: record({ newcomers: list(record<Newcomer>({ keyPackage: bytes, route })) }),
  Remove: record({ leafId: hex }),
  Roles: record({ commitment: hex, admins: list(hex) }),
  Update: record({ binding: bytes }),
});

const group = record<KeptGroup>({
  state,
  epochs: list(
    record<KeptEpoch>({
      secretTree: [secretTreeEncoder, decodeSecretTree],
      senderDataSecret: bytes,
      groupContext,
      tree: treePlaces,
    }),
  ),
  places: bytes,
  attempt: count,
  isBehind: flag,
  pending: optional(record({ change, envelope: bytes, next: state, welcome: optional(bytes) })),
  texts: list(record<WaitingText>({ number: whole, body: bytes, envelope: optional(bytes), to: optional(list(hex)) })),
  lastNumber: whole,
  welcomes: list(record<WaitingWelcome>({ envelope: bytes, route })),
  ended: list(record<EndedEpoch>({ epoch: big, mailbox: hex, endedAt: whole })),
  seen: list(record({ leafId: hex, highest: whole, mask: text() })),
  invitations: list(
    record<IssuedInvitation>({ invitationId: hex, invitation: bytes, expiresAt: whole, response: optional(hex) }),
  ),
});

const joining = record<Joining>({
  keyPackage: [keyPackageEncoder, decodeKeyPackage],
  keys: record({ initPrivateKey: bytes, hpkePrivateKey: bytes, signaturePrivateKey: bytes }),
  welcomeMailbox: hex,
  inviterDevice: hex,
  response: bytes,
});

const session = record<KeptSession>({
  id: hex,
  groupId: hex,
  ownLeafId: hex,
  homeBox: hex,
  installation: hex,
  isElsewhere: flag,
  joining: optional(joining),
  group: optional(group),
});

const snapshot = record({ version: count, nodes: treeTable, session });

const changes: Codec<GenerationSecret> = [generationSecretEncoder, decodeGenerationSecret];
const oldEpochs = record<KeptOldEpochs>({
  heard: list(record({ leafId: hex, epoch: big })),
  left: list(
    record<LeftEpoch>({
      slot: hex,
      attempt: count,
      leftAt: whole,
      followed: bytes,
      context: groupContext,
      senderDataSecret: bytes,
      members: list(record<LeftEpoch['members'][number]>({ place: count, signatureKey: bytes, changes })),
    }),
  ),
  split: optional(record<Split>({ epoch: big, by: hex })),
});
const NO_OLD_EPOCHS: KeptOldEpochs = { heard: [], left: [], split: null };
const [writeWhole] = record({ start: snapshot, old: oldEpochs });

export function encodeSnapshot(full: SessionState): Uint8Array {
  const table = createTreeTable();
  const keep = (each: ClientState): KeptState => ({
    keys: { ...each, historicalReceiverData: new Map() },
    tree: table.add(each.ratchetTree),
  });
  const kept = full.group && {
    ...full.group,
    state: keep(full.group.state),
    epochs: Array.from(full.group.state.historicalReceiverData.values(), (epoch) => ({
      ...epoch,
      tree: table.add(epoch.ratchetTree),
    })),
    pending: full.group.pending && { ...full.group.pending, next: keep(full.group.pending.next) },
    seen: Array.from(full.group.seen, ([leafId, { highest, mask }]) => ({ leafId, highest, mask: mask.toString(16) })),
  };
  return encode(writeWhole)({
    start: { version: VERSION, session: { ...full, group: kept }, nodes: table.nodes() },
    old: full.group ? keepOldEpochs(full.group) : NO_OLD_EPOCHS,
  });
}

const keepOldEpochs = ({ heard, left, split }: Group): KeptOldEpochs => ({
  heard: Array.from(heard, ([leafId, epoch]) => ({ leafId, epoch })),
  left,
  split,
});

/** Reads a snapshot. The session uses these very bytes: a caller that wipes its own hands in a copy. */
export function decodeSnapshot(snapshotBytes: Uint8Array): SessionState {
  const found = readSnapshot(snapshotBytes);
  if (!found) throw engineError('SnapshotMalformed');
  const { nodes, session: kept, heard, left, split } = found;
  if (!kept.group) return { ...kept, group: null };

  const open = ({ keys, tree }: KeptState): ClientState => ({
    ...keys,
    ratchetTree: treeAt(nodes, tree),
    clientConfig: CONFIG,
  });
  const { epochs, ...rest } = kept.group;
  const historicalReceiverData = new Map(
    epochs.map(({ tree, ...epoch }) => [
      epoch.groupContext.epoch,
      { ...epoch, ratchetTree: treeAt(nodes, tree), resumptionPsk: new Uint8Array() },
    ]),
  );
  return {
    ...kept,
    group: {
      ...rest,
      state: { ...open(rest.state), historicalReceiverData },
      pending: rest.pending && { ...rest.pending, next: open(rest.pending.next) },
      heard: new Map(heard.map(({ leafId, epoch }) => [leafId, epoch])),
      left,
      split,
      seen: new Map(rest.seen.map(({ leafId, highest, mask }) => [leafId, { highest, mask: BigInt(`0x${mask}`) }])),
    },
  };
}

function readSnapshot(snapshotBytes: Uint8Array) {
  try {
    const [found, length = 0] = snapshot[1](snapshotBytes, 0) ?? [];
    const [old, more = 0] = found?.version === VERSION ? (oldEpochs[1](snapshotBytes, length) ?? []) : [NO_OLD_EPOCHS];
    const isWhole = length + more === snapshotBytes.length;
    return found && old && isWhole && VERSIONS.includes(found.version) ? { ...found, ...old } : null;
  } catch {
    return null;
  }
}
