import { isHexKey, isPositiveInteger } from '../../check.ts';
import { fromHex } from '../../crypto/bytes.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { type Box, isRouteId } from '../../device-link/ports.ts';
import { InvalidVaultError } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { isGrantId } from '../formats/inbox-permission.ts';
import { areDistinct, hasShape, listOf, type Shape } from '../formats/shape.ts';
import { isMemberOfAdd, isPendingAdd, type PendingAdd } from '../rooms/pending-adds.ts';
import { keeperRemovalId, removalGrantReference } from './bindings.ts';
import { isAscending, isOneOf, isRoomLabel, isTime } from './fields.ts';
import type { RevocationRequest } from './request.ts';

/** The steps to which a keeper has agreed about a member's lost device. */
export type KeeperRequestApproval = {
  readonly approvedAt: number;
  /** The leaves to use home boxes that end. */
  readonly grants: readonly ApprovedGrant[];
  /** The groups that the device leaves. */
  readonly rooms: readonly ApprovedRoomRemoval[];
  /** Groups in which there is no telling whether the device was added. Nothing may be changed or written there. */
  readonly unresolvedLegacyAddRooms?: readonly string[];
};

export type ApprovedGrant = {
  readonly node: string;
  readonly box: Box;
  readonly grantId: string;
  readonly reference: string;
  /** The events that gave leave, and take it back. */
  readonly active: string;
  readonly revocation: string;
  readonly rooms: readonly { readonly leaf: string; readonly name: string; readonly session: string }[];
  readonly expiration?: number;
};

export type ApprovedRoomRemoval = {
  readonly session: string;
  readonly name: string;
  readonly rendezvousKey: string;
  readonly operation: string;
  readonly action: 'remove' | 'ledger-only' | 'pending-add';
  readonly member: GroupMember;
  readonly pendingAdd?: PendingAdd;
  /** The device was added and has been removed since. */
  readonly priorRemoval?: PriorAddRemovalProof;
};

/**
 * Ties a device that was added, and removed before its owner asked for that, to the removal as it stood then. The digests are computed again
 * with each use (`prior-removal.ts`), so no other removal and no other add can take their place.
 */
export type PriorAddRemovalProof = {
  readonly operation: string;
  readonly recordDigest: string;
  readonly readbackDigest: string;
};

const MOST_GRANTS = 256;
const MOST_ROOMS = 64;
const MOST_UNRESOLVED = 60;

const isBoolean = isOneOf(true, false);

export const isBox = (value: unknown): value is Box =>
  hasShape(value, { eventUrl: (url) => typeof url === 'string', routeId: isRouteId });

const GRANT_ROOM: Shape = { leaf: isHexKey, name: isRoomLabel, session: isHexKey };
const GRANT: Shape = {
  node: isHexKey,
  box: isBox,
  grantId: isGrantId,
  reference: isHexKey,
  active: isHexKey,
  revocation: isHexKey,
  rooms: listOf(MOST_ROOMS, (value) => hasShape(value, GRANT_ROOM)),
};
const MEMBER: Shape = {
  leafId: isHexKey,
  homeBox: isHexKey,
  device: isHexKey,
  identity: isHexKey,
  own: isOneOf(false),
  pending: isBoolean,
  bindingExpiresAt: isTime,
};
const PRIOR_REMOVAL: Shape = { operation: isHexKey, recordDigest: isHexKey, readbackDigest: isHexKey };
const ROOM: Shape = {
  session: isHexKey,
  name: isRoomLabel,
  rendezvousKey: isHexKey,
  operation: isHexKey,
  action: isOneOf('remove', 'ledger-only', 'pending-add'),
  member: (value) => hasShape(value, MEMBER),
};
const ROOM_OPTIONAL: Shape = {
  pendingAdd: isPendingAdd,
  priorRemoval: (value) => hasShape(value, PRIOR_REMOVAL),
};
const APPROVAL: Shape = {
  approvedAt: isTime,
  grants: listOf(MOST_GRANTS, (value) => hasShape(value, GRANT, { expiration: isPositiveInteger })),
  rooms: listOf(MOST_ROOMS, (value) => hasShape(value, ROOM, ROOM_OPTIONAL)),
};
const APPROVAL_OPTIONAL: Shape = { unresolvedLegacyAddRooms: listOf(MOST_UNRESOLVED, isHexKey) };

/** What was asked, under which name, and when it came. */
export type ReceivedRequest = {
  readonly operation: string;
  readonly receivedAt: number;
  readonly request: RevocationRequest;
};

export function checkKeeperRequestApproval(
  value: unknown,
  received: ReceivedRequest,
): asserts value is KeeperRequestApproval {
  if (!isApprovalOf(value, received)) throw new InvalidVaultError('Invalid keeper request approval');
}

function isApprovalOf(value: unknown, { operation, receivedAt, request }: ReceivedRequest): boolean {
  if (!hasShape(value, APPROVAL, APPROVAL_OPTIONAL)) return false;
  const { approvedAt, grants, rooms, unresolvedLegacyAddRooms } = value as KeeperRequestApproval;
  return (
    approvedAt >= receivedAt &&
    approvedAt < request.expiration &&
    (unresolvedLegacyAddRooms === undefined ||
      (unresolvedLegacyAddRooms.length > 0 && isAscending(unresolvedLegacyAddRooms))) &&
    grants.length > 0 &&
    areDistinct(grants.map(({ node }) => node)) &&
    grants.every(isWholeGrant) &&
    areDistinct(rooms.map((room) => room.operation)) &&
    rooms.every((room) => isRemovalOf(room, operation, request))
  );
}

const isWholeGrant = ({ node, box, grantId, reference, active, revocation, rooms }: ApprovedGrant): boolean =>
  box.eventUrl === boxEventsUrl(fromHex(node)) &&
  reference === removalGrantReference(node, grantId) &&
  active !== revocation &&
  areDistinct(rooms.map(({ session }) => session));

function isRemovalOf(room: ApprovedRoomRemoval, requested: string, { sender, device }: RevocationRequest): boolean {
  const { session, operation, action, member, pendingAdd, priorRemoval } = room;
  return (
    member.device === device &&
    member.identity === sender &&
    operation === keeperRemovalId(requested, session, member.leafId) &&
    priorRemoval?.operation !== operation &&
    (pendingAdd === undefined || isAddOf(pendingAdd, member)) &&
    ACTIONS[action](member.pending, pendingAdd !== undefined, priorRemoval !== undefined)
  );
}

/** Whether the member came in by this proposal. The approval keeps the proposal as it was: the group's record has what came of it later. */
const isAddOf = (add: PendingAdd, member: GroupMember): boolean =>
  !add.readback && !add.carrier && isMemberOfAdd(add, member);

/** What a device that is still being added needs, so that it is really out in the end. */
const ACTIONS: Readonly<
  Record<ApprovedRoomRemoval['action'], (isPending: boolean, hasAdd: boolean, isGone: boolean) => boolean>
> = {
  remove: (isPending, hasAdd, isGone) => !isGone && (hasAdd || !isPending),
  'ledger-only': (_, hasAdd, isGone) => hasAdd === isGone,
  'pending-add': (isPending, hasAdd, isGone) => isPending && hasAdd && !isGone,
};
