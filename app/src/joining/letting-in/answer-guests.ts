import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { labelsToDecide } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { isInSight } from '../../open/out-of-sight.ts';
import type { UnknownGuest } from '../../open/room-context.ts';
import type { MetInRoom } from '../../people/pane/host.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';
import { ownInvitationsTo } from '../link/keeper-key.ts';
import type { LinkChanges } from '../link/link-changes.ts';
import { type Responder, responderOf } from '../link/link-rights.ts';
import { answerAtNode } from './answer-at-node.ts';
import { answerLink } from './answer-link.ts';
import type { Guest, Knocks } from './knocks.ts';
import { removedBefore } from './removed-before.ts';

export type AnswerGuestsNeeds = {
  readonly knocks: Knocks;
  readonly approved: Pick<ApprovedRooms, 'epochToGrant'>;
  readonly retired: LinkChanges['retired'];
  readonly blocked: Pick<BlockList, 'has'>;
  /** How the person knows an account from their other rooms. */
  metInRoom(pubkey: string): MetInRoom | null;
  /** For a person who does not look at the window. Gives what is to be called once a member has answered. */
  knocked(name: string): () => void;
};

const cardOfUnknown = (participant: string) => `known:${participant}`;

type AnsweredLink = Responder & { readonly invitation: RoomInvitation };

const COULD_BE_REMOVED =
  'This could also be a person who was removed from this room. Ask who it is before you let them in.';
/** A device that was not let in goes on asking, and members need not refuse it each time. */
const QUIET_MS = 10 * 60 * 1000;

/** Lets the person decide, while they are in a room, who else comes in. It ends with the room. */
export function answerGuests(room: OpenRoom, needs: AnswerGuestsNeeds): void {
  const { knocks, approved, retired, blocked, metInRoom, knocked } = needs;
  const { session, person, page, say } = room;
  const { clock } = page;
  /** After a no, by the steady clock. */
  const quietUntil = new Map<string, number>();
  /** The ids of guests who have the room's first secret, as removed people do, and have given no name yet. */
  const nameless = new Set<string>();
  /** Accounts that were let in and have not come: their line may have been down just then, or their link was replaced. */
  const awaited = new Set<string>();
  const arrived = (here: readonly { readonly participant: string }[]) => {
    for (const { participant } of here) {
      awaited.delete(participant);
      // another member has let them in
      knocks.drop(cardOfUnknown(participant));
    }
  };
  room.onClose(session.onChange(arrived));
  /** A guest may come under the name, and with the account, of a person who is known here. */
  function introduce(guest: Guest): Guest & { readonly name: string } {
    const { account, device, proof } = guest;
    const proved = proof === 'credential' || proof === 'signature' ? account : null;
    const label = labelsToDecide(session);
    const isNamed = guest.name !== null || (proved !== null && label(proved) !== shortNpub(proved));
    const met = isNamed || proved === null ? null : metInRoom(proved);
    const name = isNamed ? label(proved ?? device, guest.name ?? undefined) : (met?.name ?? null);
    return {
      ...guest,
      name: name ?? 'Somebody',
      met,
      warning: removedBefore(session, { account, name }) ?? guest.warning ?? null,
    };
  }
  async function ask(asking: Guest): Promise<boolean> {
    const guest = introduce(asking);
    const { name } = guest;
    const text = `${name} wants to join. Let them in from the card above the conversation.`;
    // elsewhere the card stands over something else, and says it all
    if (isInSight(room)) say({ kind: 'progress', text });
    const heard = knocked(name);
    const isLetIn = await knocks.ask(guest);
    heard();
    say({ kind: 'done', text: isLetIn ? `${name} may come in.` : '' });
    return isLetIn;
  }

  /** By the id of the invitation. A retired one stays here, so that it is not answered again. */
  const answered = new Map<string, () => void>();

  /** Whatever link the room has by now: guests still hold the ones before. */
  function answerLinks(): void {
    const { access } = room;
    if (!access) return;
    for (const { invitation, ...responder } of linksToAnswer()) {
      const id = deriveInvitationId(invitation);
      if (answered.has(id)) continue;
      const end = answerLink(room, access, {
        invitation,
        responder,
        approved,
        blocked,
        knocks,
        awaited,
        ask,
        retired: (retirement) => retired(invitation, retirement),
      });
      answered.set(id, end);
      room.onClose(end);
    }
  }

  function linksToAnswer(): readonly AnsweredLink[] {
    const { access } = room;
    if (!access?.invitation) return [];
    const { invitation } = access;
    const responder = responderOf(access, nowSeconds(clock));
    const own = ownInvitationsTo(person.records, access).map((each) => ({
      invitation: each.invitation,
      responderSk: each.inviterSk,
      delegation: [],
    }));
    // a group link lets people in by itself
    return [...(responder ? [{ invitation, ...responder }] : []), ...own].filter((each) => !each.invitation.persistent);
  }

  answerLinks();
  answerAtNode(room, { blocked, knocks, ask });
  room.onClose(room.on('link', answerLinks));
  room.onClose(room.unknownGuests.add(askAboutUnknown));

  /** A guest has the room's secret, and no member has let them in: they ask for its newer keys. */
  function askAboutUnknown({ participant, device, name: given }: UnknownGuest): void {
    const id = cardOfUnknown(participant);
    if (!room.current() || blocked.has(participant)) return;
    const name = session.participants().find((each) => each.participant === participant)?.name ?? given ?? null;
    // the request that names the guest may come after the one to all members
    const isNewName = name !== null && nameless.delete(id);
    if (!isNewName && knocks.stay(id)) return;
    if (clock.steadyMs() < (quietUntil.get(participant) ?? 0)) return;
    if (name === null) nameless.add(id);
    // removed people have that secret, too, and can give any name
    const isKnown = labelsToDecide(session)(participant) !== shortNpub(participant) || metInRoom(participant) !== null;
    const warning = isKnown ? null : COULD_BE_REMOVED;
    const refuse = async () => void quietUntil.set(participant, clock.steadyMs() + QUIET_MS);
    void ask({ id, name, device, account: participant, proof: 'credential', warning, refuse }).then((isLetIn) => {
      if (!isLetIn) return;
      session.letIn(participant);
      knocks.settle(id, true);
    });
  }
}
