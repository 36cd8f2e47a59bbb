import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { canLetIn } from '../../../../lib/room/invitations/delegation.ts';
import { hostRoomInvitation } from '../../../../lib/room/invitations/invitation-host.ts';
import type { JoinRequest } from '../../../../lib/room/invitations/join-request.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomAccess, UnknownGuest } from '../../open/room-context.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';
import { type PreparedDecline, prepareAdmissionDecline } from './admission-decline.ts';
import { createKnocks, type Guest } from './knocks.ts';
import { drawKnocks } from './knocks-view.tsx';

export type AnswerGuestsNeeds = {
  /** `knocks` of the page's own markup. */
  readonly element: HTMLElement;
  readonly approved: Pick<ApprovedRooms, 'epochToGrant'>;
  /** For a person who does not look at the window. Gives what is to be called once somebody has answered. */
  knocked(name: string): () => void;
};

/** Nobody waits longer for an answer to their request. */
const REQUEST_SECONDS = 90;

/** A device that was not let in goes on asking, and nobody wants to say no to it all the time. */
const ASK_AGAIN_SECONDS = 600;

/** Lets the person decide, while they are in a room, who else comes in. It ends with the room. */
export function answerGuests(room: OpenRoom, { element, approved, knocked }: AnswerGuestsNeeds): void {
  const { access, session, transport, page, say } = room;
  const { clock, stage } = page;
  const quietUntil = new Map<string, number>();
  let draw = () => {};
  const knocks = createKnocks({ clock, onChange: () => draw() });
  room.onClose(knocks.close);
  stage.whileShown(room, (shown) => {
    draw = () => drawKnocks(element, knocks.cards, knocks.answer);
    shown.onClose(() => {
      draw = () => {};
      drawKnocks(element, [], knocks.answer);
    });
    draw();
  });
  async function ask(guest: Guest): Promise<boolean> {
    const name = guest.name ?? 'Somebody';
    const text = `${name} wants to join. Let them in from the card above the conversation.`;
    say({ kind: 'progress', text });
    const answered = knocked(name);
    const isLetIn = await knocks.ask(guest);
    answered();
    say({ kind: 'done', text: isLetIn ? `${name} may come in.` : '' });
    return isLetIn;
  }

  if (access) answerWithLink(access);
  room.onClose(room.unknownGuests.add(askAboutUnknown));

  function answerWithLink(access: RoomAccess): void {
    const { invitation, secret, policy, endsAt } = access;
    const responder = responderOf(access, nowSeconds(clock));
    // a group link lets people in by itself
    if (!invitation || invitation.persistent || !responder) return;
    const { roomId, participant } = session;
    const ownerApproves = invitation.ownerApprovedRoom !== undefined;
    const keys = ownerApproves
      ? { approvedEpoch: () => approved.epochToGrant(roomId, participant, invitation, session.epoch) }
      : { epoch: () => session.epoch };
    /** Accounts that were let in and have not come: their line may have been down just then. */
    const awaited = new Set<string>();
    const isHere = (account: string) => session.participants().some((each) => each.participant === account);
    const stopAwaiting = session.onChange((here) => {
      for (const each of here) awaited.delete(each.participant);
    });
    room.onClose(stopAwaiting);
    const host = hostRoomInvitation({
      ...{ transport, clock, invitation, policy, ...responder, ...keys },
      roomSecret: secret,
      async admit(request) {
        const account = request.verifiedParticipant;
        const isOut = account !== null && session.isRemoved(account);
        // whoever was removed from such a room has nothing left to ask for
        if (isOut && ownerApproves) return false;
        if (account && awaited.has(account) && !isOut) return true;
        const isLetIn = await ask({ ...guestOf(request), refuse: refusal(request) });
        // an approval is for one device, and the next request may come from another
        if (isLetIn && account && !ownerApproves && !isHere(account)) awaited.add(account);
        return isLetIn;
      },
      onGrantPublished(request) {
        knocks.settle(request.id, true);
        if (request.verifiedParticipant) session.letIn(request.verifiedParticipant);
        const text = `Invitation sent to ${request.name ?? 'the guest'}. Waiting for them to join.`;
        say({ kind: 'done', text });
      },
      onGrantFailed: ({ id }) => knocks.settle(id, false),
    });
    room.onClose(host.close);

    function refusal({ id: request, device: requester }: JoinRequest): () => Promise<void> {
      const latest = nowSeconds(clock) + REQUEST_SECONDS;
      let prepared: PreparedDecline | null = null;
      return async () => {
        if (!invitation || !responder) return;
        prepared ??= prepareAdmissionDecline({
          ...{ invitation, ...responder, requester, request, clock, transport },
          expiresAt: Math.min(latest, endsAt ?? latest),
          stillCurrent: room.current,
        });
        await prepared.send();
      };
    }
  }

  /** Somebody has the room's secret, but nobody has let them in: they ask for its newer keys. */
  function askAboutUnknown({ participant, device }: UnknownGuest): void {
    const now = nowSeconds(clock);
    if (!room.current() || now < (quietUntil.get(participant) ?? 0)) return;
    quietUntil.set(participant, now + ASK_AGAIN_SECONDS);
    const name = session.participants().find((each) => each.participant === participant)?.name ?? null;
    const who = { name, device, account: participant };
    const guest: Guest = { id: `known:${participant}`, ...who, proof: 'credential', refuse: null };
    void ask(guest).then((isLetIn) => isLetIn && session.letIn(participant));
  }
}

/** The right to answer with a room's invitation: the inviter's own, or one that came with being let in. */
function responderOf({ inviterSk, delegate }: RoomAccess, now: number) {
  if (inviterSk) return { responderSk: inviterSk, delegation: [] };
  return delegate && canLetIn(delegate.chain, now)
    ? { responderSk: delegate.delegateSk, delegation: delegate.chain }
    : null;
}

function guestOf({ id, name, device, participant, verifiedParticipant }: JoinRequest): Omit<Guest, 'refuse'> {
  const proof = verifiedParticipant ? 'signature' : participant ? 'claim' : 'none';
  return { id, name, device, account: participant, proof };
}
