import type { Attempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { AdmissionOptions } from '../../../../lib/room/invitations/admission-asker.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { admissionRequestTransport } from './admission-request-transport.ts';
import { type AskAtDoorNeeds, askAtDoor } from './ask-at-door.ts';
import type { GuardedTransport } from './guarded-transport.ts';
import { LEADS } from './join-request-model.ts';

export type AskToJoinNeeds = AskAtDoorNeeds & {
  readonly clock: Clock;
  openPool(relays: readonly string[]): GuardedTransport;
};

export type PersonalLink = {
  readonly invitation: RoomInvitation;
  readonly relays: readonly string[];
  /** The room at whose door the person asks. */
  readonly room: Pick<RoomContext, 'link' | 'show'>;
  /** The link's maker says that they own a room that this device knows otherwise. Every former member can say so. */
  readonly newOwner?: boolean;
};

/** `request` is how one asks with such a link. Rejects with `AdmissionCancelledError` when the person gives up. */
export type AskToJoin = <Admission>(
  attempt: Attempt,
  link: PersonalLink,
  request: (options: AdmissionOptions & { readonly participant: string }) => Promise<Admission>,
) => Promise<Admission>;

/** After this time no device answers a request any more. */
const LONGEST_WAIT_SECONDS = 90;
const LONGEST_WAIT_MS = LONGEST_WAIT_SECONDS * 1000;

const NOT_CONNECTED = 'Reconnect the selected account before asking to join this room.';

/** Asks to be let in. Some links open nothing by themselves: a member has to let the person in. */
export function createAskToJoin(needs: AskToJoinNeeds): AskToJoin {
  const { clock } = needs;

  return async (attempt, { invitation, relays, room, newOwner }, request) => {
    const asksOwner = invitation.ownerApprovedRoom !== undefined;
    const lead = LEADS[newOwner ? 'newOwner' : asksOwner ? 'owner' : 'member'];
    const door = { room, lead, lastsSeconds: LONGEST_WAIT_SECONDS };
    return askAtDoor(needs, attempt, door, async ({ name, participant, identity, signal, show }) => {
      // the owner would approve a guest who cannot go in
      if (asksOwner && !identity) throw new Error(NOT_CONNECTED);
      const latest = clock.nowMs() + LONGEST_WAIT_MS;
      const transport = admissionRequestTransport(needs.openPool(relays), {
        current: () => !signal.aborted && clock.nowMs() < latest,
        show,
      });
      try {
        const who = { name, participant, identity: identity ?? undefined };
        const patience = { clock, signal, timeoutMs: LONGEST_WAIT_MS };
        return await untilAborted(request({ transport, invitation, ...who, ...patience }), signal);
      } finally {
        transport.close();
      }
    });
  };
}
