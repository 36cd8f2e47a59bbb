import { assignmentId } from '../../assignments/assignment-event.ts';
import { isAssignmentOperation, type OperationOf } from '../../assignments/step.ts';
import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { isBoardId as isUuid } from '../encoding/scope.ts';
import type { CardSnapshot } from '../view.ts';
import { demand, isIdentifier, recordHash } from './checks.ts';

/** A card as it was offered to one agent. All members of the room see `operation`, and nothing else of the board. */
export type CardDisclosure = {
  readonly id: string;
  readonly person: string;
  /** This device's key on the board. */
  readonly device: string;
  readonly boardId: string;
  readonly cardId: string;
  readonly room: string;
  /** This device's key in the room. */
  readonly roomDevice: string;
  readonly requestId: string;
  readonly assignmentId: string;
  /** The hash of the card as the person reviewed it. */
  readonly cardHash: string;
  readonly disclosureHash: string;
  readonly operation: OperationOf<'create'>;
  readonly phase: 'intent' | 'published';
};

const MEMBERS = [
  'id',
  'person',
  'device',
  'boardId',
  'cardId',
  'room',
  'roomDevice',
  'requestId',
  'assignmentId',
  'cardHash',
  'disclosureHash',
  'operation',
  'phase',
];

/** Checks a disclosure, and gives a copy. Throws the first fault. */
export function checkCardDisclosure(value: unknown): CardDisclosure {
  demand(isRecord(value) && hasExactly(value, MEMBERS), 'Invalid card disclosure');
  const { id, boardId, cardId, requestId, phase, operation, person, disclosureHash } = value;
  const isNamed = isUuid(id) && isUuid(requestId) && isIdentifier(boardId) && isIdentifier(cardId);
  demand(isNamed && (phase === 'intent' || phase === 'published'), 'Invalid disclosure identifiers');
  const { device, room, roomDevice, assignmentId: assignment, cardHash } = value;
  const keys = [person, device, room, roomDevice, assignment, cardHash, disclosureHash];
  demand(keys.every(isHexKey), 'Invalid disclosure identity');
  checkOffer(operation);
  demand(recordHash(operation) === disclosureHash, 'Disclosure content changed');
  const isOfRequest = assignmentId(`${person}`, requestId) === assignment;
  demand(isOfRequest, 'Assignment does not match its disclosure request');
  return structuredClone(value) as CardDisclosure;
}

function checkOffer(operation: unknown): void {
  demand(isRecord(operation), 'Invalid disclosed assignment');
  const { action, inputs, ...offer } = operation;
  const isOffer = (value: Readonly<Record<string, unknown>>) => value.op === 'create' && isAssignmentOperation(value);
  demand(isHexKey(offer.ownerDevice) && isOffer(offer), 'Invalid disclosed assignment');
  demand(isOffer({ ...offer, action }), 'Invalid assignment action');
  demand(isOffer({ ...offer, inputs }), 'Invalid assignment inputs');
}

/** A hash that changes with everything of the card that an agent may be shown. */
export const cardDisclosureHash = ({
  id,
  title,
  description,
  archived,
}: Pick<CardSnapshot, 'id' | 'title' | 'description' | 'archived'>): string =>
  recordHash({ id, title, description, archived });

/** How the ids of all rows begin that hold a person's offers and decisions on a board. */
export const associationsOf = ({ person, boardId }: Pick<CardDisclosure, 'person' | 'boardId'>): string =>
  `agent:association:${person}:${boardId}:`;

export const associationKey = (offer: Pick<CardDisclosure, 'person' | 'boardId' | 'id'>): string =>
  associationsOf(offer) + offer.id;
