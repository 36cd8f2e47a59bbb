import { wipe } from '../../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { isSecretEnough } from '../../../../lib/room/epochs/refusal.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { hostRoomInvitation } from '../../../../lib/room/invitations/invitation-host.ts';
import type { JoinRequest } from '../../../../lib/room/invitations/join-request.ts';
import type { InvitationRetirement } from '../../../../lib/room/invitations/retirement.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';
import { invitedPeople } from '../../records/invited-people.ts';
import type { Responder } from '../link/link-rights.ts';
import { type PreparedDecline, prepareAdmissionDecline } from './admission-decline.ts';
import { asksBeforeLettingIn } from './knock-setting.ts';
import type { Guest, Knocks } from './knocks.ts';

export type AnswerLinkNeeds = {
  readonly invitation: RoomInvitation;
  readonly responder: Responder;
  readonly approved: Pick<ApprovedRooms, 'epochToGrant'>;
  readonly blocked: Pick<BlockList, 'has'>;
  readonly knocks: Knocks;
  /** Accounts that were let in by any link of the room and have not come. */
  readonly awaited: Set<string>;
  /** Lets the person decide. */
  ask(guest: Guest): Promise<boolean>;
  retired(retirement: InvitationRetirement): void;
};

/** No guest waits longer for an answer. */
const REQUEST_SECONDS = 90;

/** Answers those who come with one invitation to an open room. Gives the end of that, by which their cards go too. */
export function answerLink(room: OpenRoom, access: RoomAccess, needs: AnswerLinkNeeds): () => void {
  const { session, transport, page, person, say } = room;
  const { clock } = page;
  const { invitation, approved, blocked, knocks, awaited } = needs;
  const { roomId, participant } = session;
  const { secret, policy, endsAt } = access;
  // a copy: the room may get another link, and then wipes the key of this one
  const responder = { ...needs.responder, responderSk: needs.responder.responderSk.slice() };
  const ownerApproves = invitation.ownerApprovedRoom !== undefined;
  const keys = ownerApproves
    ? { approvedEpoch: () => approved.epochToGrant(roomId, participant, invitation, session.epoch) }
    : { epoch: () => session.epoch };
  const requests = new Set<string>();
  /** The requests of guests about whom the person has decided. */
  const decided = new Set<string>();
  const isHere = (account: string) => session.participants().some((each) => each.participant === account);
  let isOpen = true;
  /** Ends by itself with its link, of which word may come before it is here. */
  let host: { close(): void } | null = null;

  host = hostRoomInvitation({
    transport,
    clock,
    invitation,
    policy,
    ...responder,
    ...keys,
    roomSecret: secret,
    async admit(request) {
      if (request.participant && blocked.has(request.participant)) return false;
      const account = request.verifiedParticipant;
      const isOut = account !== null && session.isRemoved(account);
      // a removed member has nothing left to ask for in such a room
      if (isOut && ownerApproves) return false;
      const isAwaited = account !== null && awaited.has(account);
      const isInvited = account !== null && !ownerApproves && invitedPeople(person.records, roomId).includes(account);
      if ((isAwaited || isInvited) && !isOut) {
        decided.add(request.id);
        return true;
      }
      // a removed member does not come straight back
      if (!ownerApproves && !isOut && !asksBeforeLettingIn(person.records, roomId, invitation)) return true;
      requests.add(request.id);
      const isLetIn = await needs.ask({ ...guestOf(request), isForDevice: ownerApproves, refuse: refusal(request) });
      if (isLetIn) decided.add(request.id);
      // an approval is for one device, and the next request may come from another
      if (isLetIn && account && !ownerApproves && !isHere(account)) awaited.add(account);
      return isLetIn;
    },
    onGrantPublished(request) {
      knocks.settle(request.id, true);
      const guest = request.verifiedParticipant;
      // any other guest is asked about when their device asks for the room's newer keys
      if (guest && (decided.has(request.id) || isSecretEnough(session.removed))) session.letIn(guest);
      const text = `Invitation sent to ${request.name ?? 'the guest'}. Waiting for them to join.`;
      say({ kind: 'done', text });
      const before = new Set(session.participants().map(({ participant: each }) => each));
      const stop = session.onChange((here) => {
        if (here.every(({ participant: each }) => before.has(each))) return;
        stop();
        say({ kind: 'done', text: '', insteadOf: text });
      });
    },
    onGrantFailed: ({ id }) => knocks.settle(id, false),
    onRetired(retirement) {
      close();
      needs.retired(retirement);
    },
  });

  function refusal({ id: request, device: requester }: JoinRequest): () => Promise<void> {
    const latest = nowSeconds(clock) + REQUEST_SECONDS;
    let prepared: PreparedDecline | null = null;
    return async () => {
      prepared ??= prepareAdmissionDecline({
        invitation,
        ...responder,
        requester,
        request,
        clock,
        transport,
        expiresAt: Math.min(latest, endsAt ?? latest),
        stillCurrent: () => isOpen && room.current(),
      });
      await prepared.send();
    };
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    host?.close();
    for (const id of requests) knocks.drop(id);
    wipe(responder.responderSk);
  }
  return close;
}

function guestOf({ id, name, device, participant, verifiedParticipant }: JoinRequest): Omit<Guest, 'refuse'> {
  const proof = verifiedParticipant ? 'signature' : participant ? 'claim' : 'none';
  return { id, name, device, account: participant, proof };
}
