import type { GroupMember } from '../engine/types.ts';
import { mustHold } from '../rooms/room-error.ts';
import type { MlsRoomRecord } from '../rooms/room-record.ts';
import { agreedRequests, isSameDevice } from './compromised.ts';
import type { MembershipJournal, RemovalEntry } from './membership-journal.ts';
import { isRequestTo, type RemovalPlan } from './removal.ts';

/** What a keeper wants to remove: one leaf, by the name of the request about it. */
type RequestedLeaf = { readonly request: string; readonly leafId: string };

/** The plan to which the keeper has agreed. Refuses what goes beyond it, and groups of other keepers. */
export function approvedPlan(
  journal: MembershipJournal,
  persona: string,
  { session, keeper, binding }: MlsRoomRecord,
  members: readonly GroupMember[],
  { request, leafId }: RequestedLeaf,
): RemovalPlan {
  const prompt = agreedRequests(journal, persona).find((each) => each.operation === request);
  const room = prompt?.approval.rooms.find((each) => each.session === session && each.member.leafId === leafId);
  const isApproved =
    prompt?.state === 'approved' &&
    room !== undefined &&
    room.action !== 'ledger-only' &&
    keeper === persona &&
    binding.rendezvousKey === room.rendezvousKey;
  mustHold(isApproved, 'unapproved-request');

  const { operation, member, pendingAdd } = room;
  const present = members.filter((each) => isSameDevice(each, member));
  const isNoted = journal.removals.some((each) => each.operation === operation);
  mustHold(!pendingAdd || present.length > 0 || isNoted, 'pending-add-unresolved');
  const grants = prompt.approval.grants.filter(({ node }) => node === member.homeBox);
  return {
    operation,
    members: present,
    compromised: true,
    grants: grants.map(({ node, reference }) => ({ node, grant: reference })),
  };
}

/** Refuses a request to the keeper unless it is about the very device that goes, and that device is the person's own. */
export function mustBeOwnRequest(
  entry: RemovalEntry,
  persona: string,
  { keeper }: MlsRoomRecord,
  leaves: readonly GroupMember[],
): void {
  const { request } = entry;
  const isOwn = leaves.every(
    ({ identity, device, homeBox }) =>
      identity === persona && device === request?.device && request.boxes.join() === homeBox,
  );
  mustHold(isOwn && isRequestTo(keeper, persona, entry), 'malformed');
}
