/*
 * Turns what a person decides about an assignment into a request, keeps it, and then submits it to
 * the room. The request is bound to the assignment's head at the time of deciding, so it is
 * refused once the assignment has moved on.
 */
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import type { CardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import { retainReviewedAgentAction } from '../../../lib/board/agents/retain.ts';
import type { ReviewedRoomAction, RoomDecision } from '../../../lib/board/agents/room-action.ts';
import {
  type AgentDesk,
  type Audience,
  assignmentOf,
  isAsOffered,
  isOpen,
  isReady,
  isSameAudience,
  reviewOf,
} from './desk.ts';
import { AUDIENCE_CHANGED, NOT_READY } from './offer.ts';

/** Makes the request of a decision. It is the same one however often it is tried. */
export const decisionOn = (
  { id: associationId, person, device, boardId, cardId, room, roomDevice, assignmentId }: CardDisclosure,
  { head }: Assignment,
  operation: RoomDecision,
): ReviewedRoomAction => ({
  id: crypto.randomUUID(),
  associationId,
  person,
  device,
  boardId,
  cardId,
  room,
  roomDevice,
  assignment: assignmentId,
  expectedHead: head,
  operation,
});

/** Keeps it, then tells the room. */
export async function sendDecision(
  desk: AgentDesk,
  { offer, action, audience }: { offer: CardDisclosure; action: ReviewedRoomAction; audience: Audience },
): Promise<void> {
  const { room } = desk;
  // These checks come before anything is kept, so a refused decision leaves no saved request
  // behind. One made at head A throws here if the assignment is now at head B.
  if (!isReady(desk)) throw new Error(NOT_READY);
  if (!isSameAudience(desk, audience)) throw new Error(AUDIENCE_CHANGED);
  const now = assignmentOf(desk, offer);
  const isPresent = now?.head === action.expectedHead && isAsOffered(now, offer);
  if (!isPresent) throw new Error('The assignment changed before publication');
  // the log itself sees to it that nothing has come meanwhile
  const holds = () => isOpen(desk) && isSameAudience(desk, audience);
  const kept = await retainReviewedAgentAction(desk, action, reviewOf(desk, holds));
  // Sends what was kept, not the argument, so that the room and the saved copy agree. The request
  // id stays the same on a retry.
  const { operation, assignment, id: request, expectedHead: head } = kept;
  await room.submitReviewed(holds, async () => room.log.submit?.({ operation, assignment, request, head, holds }));
}
