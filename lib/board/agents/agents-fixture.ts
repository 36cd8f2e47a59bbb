import { assignmentId } from '../../assignments/assignment-event.ts';
import type { CardSnapshot } from '../view.ts';
import type { ApplicationBinding } from './binding.ts';
import { recordHash } from './checks.ts';
import { type CardDisclosure, cardDisclosureHash } from './disclosure.ts';
import type { ProposalChange } from './proposal.ts';
import type { ReviewedRoomAction, RoomDecision } from './room-action.ts';

const key = (byte: string) => byte.repeat(32);
type Card = Pick<CardSnapshot, 'id' | 'title' | 'description' | 'archived'> & Partial<CardSnapshot>;
type Actor = Pick<CardDisclosure, 'person' | 'device' | 'boardId'>;

const NOBODY: Actor = { person: key('01'), device: key('02'), boardId: 'b1' };

export function offerOf(card: Card, { person, device, boardId } = NOBODY): CardDisclosure {
  const operation = {
    op: 'create',
    owner: key('03'),
    ownerDevice: key('04'),
    objective: card.title,
    criteria: 'Two rows',
  } as const;
  const requestId = crypto.randomUUID();
  return {
    id: crypto.randomUUID(),
    person,
    device,
    boardId,
    cardId: card.id,
    room: key('05'),
    roomDevice: key('06'),
    requestId,
    assignmentId: assignmentId(person, requestId),
    cardHash: cardDisclosureHash(card),
    disclosureHash: recordHash(operation),
    operation,
    phase: 'intent',
  };
}

export function decision(offer: CardDisclosure, operation: RoomDecision): ReviewedRoomAction {
  const { id: associationId, person, device, boardId, cardId, room, roomDevice, assignmentId: assignment } = offer;
  const of = { associationId, person, device, boardId, cardId, room, roomDevice, assignment };
  return { ...of, id: crypto.randomUUID(), expectedHead: key('07'), operation };
}

/** An approval of what an agent has returned for the card. */
export function binding(
  { id, person, device, boardId, cardId, room, assignmentId: assignment, disclosureHash, operation }: CardDisclosure,
  { title, description, dueDate = null, status = 'todo' }: Card,
  change: ProposalChange,
  now = 0,
): ApplicationBinding {
  return {
    requestId: crypto.randomUUID(),
    person,
    boardId,
    device,
    cardId,
    approvedUntil: now + 240_000,
    source: {
      room,
      assignment,
      attempt: 1,
      head: key('08'),
      result: key('09'),
      resultHash: key('0a'),
      owner: operation.owner,
      ownerDevice: `${operation.ownerDevice}`,
      disclosureHash,
      associationId: id,
    },
    expected: { title, description, dueDate, status },
    change,
  };
}
