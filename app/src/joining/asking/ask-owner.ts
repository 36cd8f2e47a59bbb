import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { requestOwnerApprovedAdmission } from '../../../../lib/room/invitations/admission-asker.ts';
import type { ApprovedRooms } from '../../records/approved-rooms.ts';
import { type Admission, admittedByOwner } from '../link/known-admission.ts';
import type { AskToJoin, PersonalLink } from './ask-to-join.ts';

export type AskOwnerNeeds = {
  readonly approved: ApprovedRooms;
  readonly askToJoin: AskToJoin;
};

/** For the room of this id, with the link as it was sent. */
export type AskOwner = (
  attempt: Attempt,
  roomId: string,
  link: PersonalLink & { readonly address: string },
) => Promise<Admission>;

/** For links by which only the room's owner lets guests in, each device once. */
export const createAskOwner =
  ({ approved, askToJoin }: AskOwnerNeeds): AskOwner =>
  async (attempt, roomId, { address, ...link }) => {
    const { participant, ...admission } = await askToJoin(attempt, link, async (request) => ({
      ...(await requestOwnerApprovedAdmission(request)),
      participant: request.participant,
    }));
    const access = await attempt.step(approved.admitted(roomId, participant, { ...admission, link: address }));
    return admittedByOwner(approved, participant, access);
  };
