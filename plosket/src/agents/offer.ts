/*
 * Makes offers of a card to an agent, judges whether a reviewed one still holds, and publishes it.
 * prepareOffer fixes the chosen words, card and room in one record with hashes and ids.
 * whyNotToSend compares that record with the present desk, and sendOffer asks it repeatedly around
 * its waiting steps. The record is kept on the device before the room hears of it, and the agent
 * becomes an assignee on the board only afterwards.
 */
import { assignmentId } from '../../../lib/assignments/assignment-event.ts';
import type { OperationOf } from '../../../lib/assignments/step.ts';
import type { AssignmentStatus } from '../../../lib/assignments/transitions.ts';
import { recordHash } from '../../../lib/board/agents/checks.ts';
import { type CardDisclosure, cardDisclosureHash, checkCardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import { retainReviewedCardOffer } from '../../../lib/board/agents/retain.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import type { AgentAction } from '../../../lib/chat/agent-actions.ts';
import {
  type AgentDesk,
  type Audience,
  actionOf,
  assignmentOf,
  cardOf,
  type Installation,
  installations,
  isAsOffered,
  isOpen,
  isReady,
  isSameAudience,
  reviewOf,
} from './desk.ts';

/** What the person has chosen and written, before it is an offer. */
type OfferDraft = {
  readonly agent: Installation;
  /** The agent’s action as it was on screen. */
  readonly action: AgentAction | null;
  readonly objective: string;
  readonly criteria: string;
  /**
   * Keyed by the id of the action's input. It may hold blank text, which prepareOffer leaves out.
   */
  readonly inputs: Readonly<Record<string, string>>;
};

/** An offer with all that the person has seen of it. */
export type ReviewedOffer = {
  readonly offer: CardDisclosure;
  /**
   * The whole definition is kept, since the operation carries only the action's id and could not
   * show that the definition has changed.
   */
  readonly action: AgentAction | null;
  readonly audience: Audience;
};

export const LONGEST_OBJECTIVE = 1000;
export const LONGEST_CRITERIA = 2000;
export const LONGEST_INPUT = 1000;

const CRITERIA = 'Complete the requested work, run relevant checks and return the result and evidence here.';
export const AUDIENCE_CHANGED = 'The room audience changed. Refresh the audience and review again.';
export const NOT_READY = 'Wait for current room history and board access';
/**
 * In these states an assignment blocks another offer of the card to the same agent. In other
 * states the card can be offered again.
 */
const UNDER_WAY: ReadonlySet<AssignmentStatus> = new Set(['offered', 'running', 'blocked', 'review', 'stopping']);

/** What stands in the form first. */
export const wordsFor = ({ title, description }: CardSnapshot, isHosted: boolean) => ({
  objective: (isHosted ? [title, description] : [title]).filter(Boolean).join('\n\n').slice(0, LONGEST_OBJECTIVE),
  criteria: isHosted ? CRITERIA : '',
});

/** Throws the sentence for the person when the card can't be offered so. */
export function prepareOffer(
  desk: AgentDesk,
  { agent, action, objective, criteria, inputs }: OfferDraft,
  earlier: readonly CardDisclosure[],
): CardDisclosure {
  const { room, session, person, cardId } = desk;
  if (!isReady(desk)) throw new Error(NOT_READY);
  const card = cardOf(desk);
  if (!card) throw new Error('The source card is unavailable');
  // what has not reached the room yet goes out by itself
  const unsent = new Set(room.log.snapshot().unsent.map(({ step }) => step.assignment));
  // Looks at the agent's pubkey and not its device, so another installation of the same agent
  // counts too. An offer that the room does not know yet blocks only while it is waiting to go
  // out. One that never got that far leaves the way free.
  const isUnderWay = earlier.some((offer) => {
    if (offer.operation.owner !== agent.pubkey) return false;
    const assignment = assignmentOf(desk, offer);
    if (!assignment) return unsent.has(offer.assignmentId);
    return UNDER_WAY.has(assignment.status) && isAsOffered(assignment, offer);
  });
  if (isUnderWay) {
    throw new Error('This card is already assigned to that agent. Its progress and result are below.');
  }
  // Goes through the inputs that the action declares, so text for other ids is dropped. Blank
  // values are left out and the rest stay untrimmed: with a as ' x ' and b as '  ', only a goes
  // along, still as ' x '.
  const told = action?.inputs.flatMap(({ id }) => (inputs[id]?.trim() ? [[id, inputs[id]] as const] : [])) ?? [];
  // Without an action or inputs the keys are absent, not null, and the record that is previewed,
  // hashed and sent has the same shape throughout.
  const operation: OperationOf<'create'> = {
    op: 'create',
    owner: agent.pubkey,
    ownerDevice: agent.device,
    objective,
    criteria,
    ...(action && { action: action.id }),
    ...(told.length > 0 && { inputs: Object.fromEntries(told) }),
  };
  // The assignment id is derived from the person and this id. Sending the same record again
  // therefore names the same assignment, whereas preparing anew makes a different one.
  const requestId = crypto.randomUUID();
  return checkCardDisclosure({
    id: crypto.randomUUID(),
    person,
    device: session.device,
    boardId: session.boardId,
    cardId,
    room: room.roomId,
    roomDevice: room.device,
    requestId,
    assignmentId: assignmentId(person, requestId),
    cardHash: cardDisclosureHash(card),
    disclosureHash: recordHash(operation),
    operation,
    phase: 'intent',
  });
}

/** Why the room must not see it, or null: the card, the agent or the people there are no longer what the person has seen. */
export function whyNotToSend(desk: AgentDesk, { offer, action, audience }: ReviewedOffer): string | null {
  const { room } = desk;
  const { operation, cardHash, roomDevice } = offer;
  if (!isOpen(desk) || room.roomId !== offer.room || room.device !== roomDevice) return NOT_READY;
  const card = cardOf(desk);
  if (!card || cardDisclosureHash(card) !== cardHash) return 'The card changed. Review a new disclosure.';
  if (!isSameAudience(desk, audience)) return AUDIENCE_CHANGED;
  const isThere = installations(desk).some(
    ({ pubkey, device }) => pubkey === operation.owner && device === operation.ownerDevice,
  );
  if (!isThere) return 'Choose a current admitted agent installation';
  // An offer without an action has nothing more to compare.
  if (!operation.action) return null;
  const now = actionOf(desk, operation);
  if (!now) return 'This action is no longer advertised. Refresh and review again.';
  // Compares the full definitions as text, so a changed label or description counts as a change,
  // and so does a different order of keys.
  const isSame = JSON.stringify(now) === JSON.stringify(action);
  return isSame ? null : 'The displayed action changed. Refresh and review its current definition.';
}

/** Keeps an offer, then tells the room. Trying again with the same offer makes it once. */
export async function sendOffer(desk: AgentDesk, reviewed: ReviewedOffer): Promise<void> {
  const { room, session } = desk;
  // Readiness is asked once at the start. The later checks through holds rest on whyNotToSend,
  // which asks only that the desk is open.
  const why = isReady(desk) ? whyNotToSend(desk, reviewed) : NOT_READY;
  if (why) throw new Error(why);
  // A function and not a value, because the card, the action or the people may change during each
  // wait below.
  const holds = () => whyNotToSend(desk, reviewed) === null;
  // Kept first, so that a failure while publishing still leaves a record to try again with. What
  // is published is the operation and request id that come back from here.
  const { operation, requestId: request } = await retainReviewedCardOffer(desk, reviewed.offer, reviewOf(desk, holds));
  if (!holds()) throw new Error('The disclosure changed before publication');
  await room.submitReviewed(holds, async () => room.log.submit?.({ operation, request, holds }));
  // By now the room has been given the assignment, so this error must not sound as if nothing was
  // sent. Without the card there is nothing to add an assignee to.
  if (!cardOf(desk)) throw new Error('The assignment was shared; reopen the card to check its current owner');
  const { owner } = operation;
  await session.dispatch({ type: 'addAssignee', id: desk.cardId, pubkey: owner });
  const name = room.people().find(({ participant }) => participant === owner)?.name;
  // Fills in the agent's name from the room only where the board has none, so a name already given
  // stays.
  if (name && !session.snapshot().memberNames[owner]) {
    await session.dispatch({ type: 'setMemberName', pubkey: owner, name });
  }
}
