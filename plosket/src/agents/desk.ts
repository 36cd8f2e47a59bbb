import type { OperationOf } from '../../../lib/assignments/step.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { FINAL } from '../../../lib/assignments/transitions.ts';
import type { AgentRoom } from '../../../lib/board/agents/agent-room.ts';
import { liveCard } from '../../../lib/board/agents/board-at-work.ts';
import type { CardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import type { Review } from '../../../lib/board/agents/retain.ts';
import type { BoardSession } from '../../../lib/board/ports.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import type { AgentAction } from '../../../lib/chat/agent-actions.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Participant } from '../../../lib/session/people-view.ts';
import { type BoardMember, shortKey } from '../words/people.ts';

/** One card of a board, and the room whose agents can be handed it. */
export type AgentDesk = {
  readonly room: AgentRoom;
  readonly session: BoardSession;
  readonly clock: Clock;
  readonly person: string;
  readonly cardId: string;
};

/** The members who could read along when the person looked. */
export type Audience = readonly Participant[] | null;

/** An agent on one of its devices. */
export type Installation = BoardMember & { readonly device: string };

/** The board can be written on, and the room is there. The room's log may ask that while it works out how things stand there. */
export function isOpen({ room, session }: AgentDesk): boolean {
  const { status, holdReason, closing } = session.snapshot();
  return (status === 'saved' || status === 'saving') && !holdReason && !closing && !room.signal.aborted;
}

/** The person can decide something now. */
export const isReady = (desk: AgentDesk): boolean => isOpen(desk) && desk.room.log.snapshot().isReady;

/** Null when it is archived, or gone. */
export const cardOf = ({ session, cardId }: AgentDesk): CardSnapshot | null => liveCard(session.snapshot(), cardId);

/** A text that changes when a member has come or gone. */
const audienceKey = (people: readonly Participant[]): string =>
  JSON.stringify(
    people
      .map(({ participant, devices, agent, owner }) => [participant, devices.toSorted(), agent, owner])
      .sort(([a], [b]) => (`${a}` < `${b}` ? -1 : 1)),
  );

/** Whether the same people are there as when the person looked. Null: they did not. */
export const isSameAudience = ({ room }: AgentDesk, seen: Audience): boolean =>
  seen === null || audienceKey(seen) === audienceKey(room.people());

/** Every device on which an agent is in the room. */
export const installations = ({ room }: AgentDesk): readonly Installation[] =>
  room
    .people()
    .filter(({ agent }) => agent)
    .flatMap(({ participant: pubkey, name, devices }) =>
      devices.map((device) => {
        const label = name ?? shortKey(pubkey);
        return { pubkey, device, name: devices.length > 1 ? `${label} — ${shortKey(device)}` : label };
      }),
    );

export const actionOf = (
  { room }: AgentDesk,
  { owner, ownerDevice, action }: Pick<OperationOf<'create'>, 'owner' | 'ownerDevice' | 'action'>,
): AgentAction | undefined => room.actionsOf(owner, `${ownerDevice}`).find(({ id }) => id === action);

/** Null while the room has not heard of it. */
export const assignmentOf = ({ room }: AgentDesk, offer: CardDisclosure): Assignment | null =>
  room.log.snapshot().assignments.find(({ id }) => id === offer.assignmentId) ?? null;

/** Whether the room's assignment is what was offered here. It may have been handed on since. */
export function isAsOffered(assignment: Assignment, { room, person, operation }: CardDisclosure): boolean {
  const { owner, ownerDevice, objective, criteria, action, inputs = {} } = operation;
  const sorted = (values: object) => JSON.stringify(Object.entries(values).sort());
  return (
    assignment.room === room &&
    assignment.creator === person &&
    assignment.owner === owner &&
    assignment.ownerDevice === ownerDevice &&
    assignment.objective === objective &&
    assignment.criteria === criteria &&
    assignment.action === action &&
    sorted(assignment.inputs ?? {}) === sorted(inputs)
  );
}

export const reviewOf = ({ room }: AgentDesk, holds: () => boolean): Review => ({
  holds,
  isOver: (assignment) =>
    room.log.snapshot().assignments.some(({ id, status }) => id === assignment && FINAL.has(status)),
});
