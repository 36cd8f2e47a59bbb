import type { PersonaView } from '../custody/types.ts';
import type { Capability, GroupMember } from '../engine/types.ts';
import { isMemberOfAdd, type PendingAdd } from '../rooms/pending-adds.ts';
import type { OpenRoom } from '../rooms/room-calls.ts';
import type { RoomRefusal } from '../rooms/types.ts';
import { mustFit } from './ensure.ts';
import type { ApprovedRoomRemoval, KeeperRequestApproval } from './keeper-approval.ts';
import type { RevocationPrompt } from './keeper-inbox.ts';
import { type MembershipJournal, type RemovalEntry, readMembershipJournal } from './membership-journal.ts';
import { requirePriorAddRemovalCommitted } from './prior-removal.ts';
import { decodeRemoval, isRequestTo } from './removal.ts';

/**
 * Whether a stranger may still read a group with a lost device. The device counts as out only when the commit that removes it is
 * confirmed: before that, the commit may lose against another member's.
 */
export async function hasCompromisedDevice(view: PersonaView, persona: string, room: OpenRoom): Promise<boolean> {
  const journal = await readMembershipJournal(view);
  const { id } = room.session;
  return (
    agreedRequests(journal, persona).some((prompt) => isHeldBy(prompt, persona, room, journal.removals)) ||
    journal.removals.some((entry) => {
      if (entry.session !== id || !entry.compromised) return false;
      mustFit(isRequestTo(room.record.keeper, persona, entry), 'Membership revocation request binding differs');
      return decodeRemoval(entry).mls !== 'Committed';
    })
  );
}

/** Says why a device may not be let into any group: its owner has lost it, and the keeper has agreed to take it out. */
export async function lostDeviceRefusal(
  view: PersonaView,
  persona: string,
  { identity, device }: Pick<Capability['info'], 'identity' | 'device'>,
): Promise<RoomRefusal | null> {
  const about = agreedRequests(await readMembershipJournal(view), persona).filter(
    ({ request }) => request.device === device,
  );
  if (about.length === 0) return null;
  const isOwn = about.some(({ request }) => request.sender === identity);
  return isOwn ? 'compromised-device-admission' : 'device-person-conflict';
}

type AgreedRequest = RevocationPrompt & { readonly approval: KeeperRequestApproval };

/** The requests to which this keeper has said yes. */
export function agreedRequests({ inbox }: MembershipJournal, persona: string): readonly AgreedRequest[] {
  mustFit(!inbox || inbox.keeper === persona, 'Keeper mutation hold belongs to another persona');
  return (inbox?.prompts ?? []).filter((prompt): prompt is AgreedRequest => prompt.approval !== undefined);
}

/** Whether this is the device, under whatever binding: the finder of a lost device can renew that at any time. */
export const isSameDevice = (one: GroupMember, other: GroupMember): boolean =>
  one.leafId === other.leafId && one.identity === other.identity && one.device === other.device;

function isHeldBy(
  { state, request, approval, grantOutcomes = [] }: AgreedRequest,
  persona: string,
  { session: { id, members }, record }: OpenRoom,
  removals: readonly RemovalEntry[],
): boolean {
  if (approval.unresolvedLegacyAddRooms?.includes(id)) return true;
  const isHome = record.keeper === persona;
  // a request counts for its sender's devices alone: else a member could name another one's, and the group would be held for good
  const isIn = members.some(({ identity, device }) => identity === request.sender && device === request.device);
  if (isHome && isIn) return true;

  const here = approval.rooms.filter(({ session }) => session === id);
  mustFit(isHome || here.length === 0, 'Keeper send hold no longer matches its room');
  const isUnclear = state === 'approved' && grantOutcomes.some(({ outcome }) => outcome === 'no-live');
  return here.some((room) => isUnclear || mayStillJoin(room, approval, record.pendingAdds ?? [], removals));
}

/**
 * Whether a proposal of this device could still bring the lost one in. One that was dropped is no longer in the group's record. Nor are old
 * ones that have given way to others, and their devices were seen: such a device is a member, or it is out.
 */
function mayStillJoin(
  room: ApprovedRoomRemoval,
  approval: KeeperRequestApproval,
  adds: readonly PendingAdd[],
  removals: readonly RemovalEntry[],
): boolean {
  const { session, member, pendingAdd, priorRemoval } = room;
  // the proposal itself is another one once it had to be made again
  const add = pendingAdd && adds.find((each) => isMemberOfAdd(each, member));
  if (!add) return false;
  if (!add.readback) return true;
  const { operation } = priorRemoval ?? room;
  const removal = removals.find((each) => each.operation === operation);
  if (!removal) return priorRemoval !== undefined;
  if (priorRemoval) requirePriorAddRemovalCommitted(priorRemoval, { session, add, removal, at: approval.approvedAt });
  else mustBeApproved(removal, room, approval);
  return false;
}

function mustBeApproved(
  removal: RemovalEntry,
  { session, member }: ApprovedRoomRemoval,
  { grants }: KeeperRequestApproval,
): void {
  const isNamed =
    removal.session === session &&
    removal.kind === 'device' &&
    removal.target === member.leafId &&
    removal.compromised &&
    removal.request === undefined;
  mustFit(isNamed, 'Pending Add mutation hold removal binding differs');
  const ended = decodeRemoval(removal).grants.map(({ node, grant }) => node + grant);
  const approved = grants.flatMap(({ node, reference }) => (node === member.homeBox ? node + reference : []));
  mustFit(ended.join() === approved.join(), 'Pending Add mutation hold grant binding differs');
}
