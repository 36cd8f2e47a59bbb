import type { ClientState, EpochReceiverData, GroupState } from 'ts-mls';
import { decodeGroupStateWithoutTree, groupStateEncoderWithoutTree } from 'ts-mls/clientState.js';
import { encode } from 'ts-mls/codec/tlsEncoder.js';
import { decodeGroupContext, groupContextEncoder } from 'ts-mls/groupContext.js';
import { decodeKeyPackage, keyPackageEncoder } from 'ts-mls/keyPackage.js';
import { decodeSecretTree, secretTreeEncoder } from 'ts-mls/secretTree.js';
import { big, bytes, count, flag, hex, list, oneOf, optional, record, text, whole } from './codec.ts';
import { engineError } from './engine-error.ts';
import type {
  Change,
  EndedEpoch,
  Group,
  IssuedInvitation,
  Joining,
  Newcomer,
  PendingCommit,
  SessionState,
  WaitingText,
  WaitingWelcome,
} from './group.ts';
import { CONFIG } from './mls.ts';
import { createTreeTable, treeAt, treePlaces, treeTable } from './tree-table.ts';
import type { PackageRoute } from './types.ts';

/** A session as bytes: its MLS states, with each node of their trees once, and all that waits. */

const VERSION = 1;

type KeptState = { readonly keys: GroupState; readonly tree: readonly number[] };
type KeptEpoch = Pick<EpochReceiverData, 'secretTree' | 'senderDataSecret' | 'groupContext'> & {
  readonly tree: readonly number[];
};
type KeptGroup = Omit<Group, 'state' | 'pending' | 'seen'> & {
  readonly state: KeptState;
  readonly epochs: readonly KeptEpoch[];
  readonly pending: (Omit<PendingCommit, 'next'> & { readonly next: KeptState }) | null;
  readonly seen: readonly { readonly leafId: string; readonly highest: number; readonly mask: string }[];
};
type KeptSession = Omit<SessionState, 'group'> & { readonly group: KeptGroup | null };

const state = record<KeptState>({
  keys: [groupStateEncoderWithoutTree, decodeGroupStateWithoutTree([])],
  tree: treePlaces,
});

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
      groupContext: [groupContextEncoder, decodeGroupContext],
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
  return encode(snapshot[0])({ version: VERSION, session: { ...full, group: kept }, nodes: table.nodes() });
}

/** Reads a snapshot. The session uses these very bytes: a caller that wipes its own hands in a copy. */
export function decodeSnapshot(snapshotBytes: Uint8Array): SessionState {
  const found = readSnapshot(snapshotBytes);
  if (!found) throw engineError('SnapshotMalformed');
  const { nodes, session: kept } = found;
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
      seen: new Map(rest.seen.map(({ leafId, highest, mask }) => [leafId, { highest, mask: BigInt(`0x${mask}`) }])),
    },
  };
}

function readSnapshot(snapshotBytes: Uint8Array) {
  try {
    const [found, length] = snapshot[1](snapshotBytes, 0) ?? [];
    return found?.version === VERSION && length === snapshotBytes.length ? found : null;
  } catch {
    return null;
  }
}
