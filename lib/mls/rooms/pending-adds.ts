import { isHexKey, isPositiveInteger } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { Capability, GroupMember, MlsSession, OutboxRecord, Step } from '../engine/types.ts';
import { hasShape } from '../formats/shape.ts';
import { isAttempt, isCount, PACKAGE_ROUTE } from './fields.ts';
import { MlsRoomError } from './room-error.ts';

/**
 * A newcomer whom this device has proposed to add. Kept from the proposal until they were seen in the group, and for as long after as there
 * is room. It tells which change has let a device in.
 */
export type PendingAdd = Capability['info'] & {
  readonly proposal: CommitPlace & {
    readonly epoch: string;
    /** The generation of the group after the step with the proposal. */
    readonly generation: string;
  };
  /** Where the same commit lies now, once an earlier attempt has not counted. */
  readonly carrier?: CommitPlace;
  /** What let this device see the newcomer: its own commit, or another's. */
  readonly readback?: {
    readonly kind: 'proposal-committed' | 'current-observed';
    readonly envelopeHash: string;
    readonly generation: string;
  };
};

type CommitPlace = {
  readonly recordId: string;
  readonly mailbox: string;
  readonly envelopeHash: string;
  readonly attempt: number;
};

type CommitRecord = OutboxRecord & { readonly destination: { readonly type: 'CommitSlot' } };

export const MOST_PENDING_ADDS = 64;

const PLACE = { attempt: isAttempt, envelopeHash: isHexKey, mailbox: isHexKey, recordId: isHexKey };
const isGeneration = (value: unknown) => isCount(value) && value !== '0';

const REQUIRED = {
  identity: isHexKey,
  device: isHexKey,
  credentialId: isHexKey,
  credentialExpiresAt: isPositiveInteger,
  bindingExpiresAt: isPositiveInteger,
  route: (value: unknown) => hasShape(value, PACKAGE_ROUTE),
  proposal: (value: unknown) => hasShape(value, { ...PLACE, epoch: isCount, generation: isGeneration }),
};
const OPTIONAL = {
  readback: (value: unknown) => hasShape(value, { envelopeHash: isHexKey, generation: isGeneration, kind: isReadback }),
  carrier: (value: unknown) => hasShape(value, PLACE),
};
const isReadback = (value: unknown) => value === 'proposal-committed' || value === 'current-observed';

export function isPendingAdd(value: unknown): value is PendingAdd {
  if (!hasShape(value, REQUIRED, OPTIONAL)) return false;
  const { proposal, readback, carrier } = value as PendingAdd;
  return (
    (!readback || BigInt(readback.generation) > BigInt(proposal.generation)) &&
    (!carrier || carrier.attempt > proposal.attempt)
  );
}

/** The change of this device that a step has brought into the outbox. */
export const commitIn = (outbound: readonly OutboxRecord[]): CommitRecord | undefined =>
  outbound.find((record): record is CommitRecord => record.destination.type === 'CommitSlot');

const placeOf = ({ recordId, mailbox, envelope, destination: { attempt } }: CommitRecord): CommitPlace => ({
  recordId,
  mailbox,
  envelopeHash: toHex(sha256(envelope)),
  attempt,
});

const proposalOf = (commit: CommitRecord, generation: bigint): PendingAdd['proposal'] => ({
  ...placeOf(commit),
  epoch: String(commit.destination.epoch),
  generation: String(generation),
});

/** Notes proposals. Newcomers who were seen in the group give way to new ones, the oldest first. */
export function proposeAdds(
  adds: readonly PendingAdd[],
  newcomers: readonly Capability['info'][],
  commit: CommitRecord,
  generation: bigint,
): readonly PendingAdd[] {
  const proposal = proposalOf(commit, generation);
  const all = [...adds, ...newcomers.map((info): PendingAdd => ({ ...info, proposal }))];
  const tooMany = Math.max(0, all.length - MOST_PENDING_ADDS);
  const gone = new Set(all.filter(({ readback }) => readback).slice(0, tooMany));
  if (gone.size < tooMany) throw new MlsRoomError('pending-add-full');
  return all.filter((add) => !gone.has(add));
}

/**
 * What a step means for them. Ann adds Cem while Ben adds Dan, and Ben's commit is first: Ann's is made again in the next epoch, and
 * Cem's proposal is that one from then on.
 */
export function followAdds(
  adds: readonly PendingAdd[],
  { events, outbound }: Pick<Step, 'events' | 'outbound'>,
  { generation, members }: Pick<MlsSession, 'generation' | 'members'>,
  processed: Uint8Array | null,
): readonly PendingAdd[] {
  const commit = commitIn(outbound);
  const accepted = events.find((event) => event.type === 'CommitAccepted');
  const dropped = events.flatMap((event) => (event.type === 'CommitDropped' ? event.leafIds : []));
  const isRemade = events.some(({ type }) => type === 'CommitRemade');
  const isMoved = events.some(({ type }) => type === 'CommitRedeposited');

  return adds.flatMap((add): readonly PendingAdd[] => {
    const { carrier: _, ...rest } = add;
    if (add.readback) return [add];
    if (processed && members.some((member) => isMemberOfAdd(add, member))) {
      const isOwn = accepted?.kind === 'Add' && accepted.epoch === BigInt(add.proposal.epoch) + 1n;
      const kind = isOwn ? 'proposal-committed' : 'current-observed';
      return [{ ...add, readback: { kind, envelopeHash: toHex(sha256(processed)), generation: String(generation) } }];
    }
    if (dropped.includes(add.route.leafId)) return [];
    if (isRemade && commit) return [{ ...rest, proposal: proposalOf(commit, generation) }];
    return [isMoved && commit ? { ...add, carrier: placeOf(commit) } : add];
  });
}

/** Whether this is whom the device has proposed to add. */
export const isMemberOfAdd = (
  { identity, device, bindingExpiresAt, route }: PendingAdd,
  member: GroupMember,
): boolean =>
  !member.own &&
  member.leafId === route.leafId &&
  member.identity === identity &&
  member.device === device &&
  member.homeBox === route.homeBox &&
  member.bindingExpiresAt === bindingExpiresAt;
