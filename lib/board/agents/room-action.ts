import type { OperationOf } from '../../assignments/step.ts';
import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { isBoardId as isUuid } from '../encoding/scope.ts';
import { demand, isIdentifier, isWords } from './checks.ts';
import { associationKey, type CardDisclosure } from './disclosure.ts';

/** What a person decided about a card that they had offered. */
export type ReviewedRoomAction = Pick<
  CardDisclosure,
  'id' | 'person' | 'device' | 'boardId' | 'cardId' | 'room' | 'roomDevice'
> & {
  /** The id of the offer. */
  readonly associationId: string;
  readonly assignment: string;
  /** The step that the person had seen. */
  readonly expectedHead: string;
  readonly operation: RoomDecision;
};

export type RoomDecision = OperationOf<'answer'> | OperationOf<'stop'> | OperationOf<'accept'> | OperationOf<'reject'>;

const MEMBERS = [
  'id',
  'associationId',
  'person',
  'device',
  'room',
  'roomDevice',
  'assignment',
  'expectedHead',
  'boardId',
  'cardId',
  'operation',
];

const FIELDS: Readonly<Record<RoomDecision['op'], readonly string[]>> = {
  answer: ['text'],
  stop: ['reason', 'purpose'],
  accept: ['result'],
  reject: ['result', 'reason'],
};

export const LONGEST_ANSWER = 2000;
export const LONGEST_REASON = 1000;

/** Gives a copy. Throws the first fault. */
export function checkReviewedRoomAction(value: unknown): ReviewedRoomAction {
  const isWhole = isRecord(value) && hasExactly(value, MEMBERS) && isUuid(value.id) && isUuid(value.associationId);
  demand(isWhole, 'Invalid reviewed room action');
  const { person, device, room, roomDevice, assignment, expectedHead, boardId, cardId, operation } = value;
  const keys = [person, device, room, roomDevice, assignment, expectedHead];
  demand(keys.every(isHexKey), 'Invalid room action identity');
  demand(isIdentifier(boardId) && isIdentifier(cardId), 'Invalid room action source');
  checkDecision(operation);
  return structuredClone(value) as ReviewedRoomAction;
}

function checkDecision(operation: unknown): void {
  const isKnown = isRecord(operation) && typeof operation.op === 'string' && Object.hasOwn(FIELDS, operation.op);
  demand(isKnown, 'Unsupported reviewed room action');
  const fields = FIELDS[operation.op as RoomDecision['op']];
  demand(hasExactly(operation, ['op', ...fields]), 'Invalid room action fields');
  const { text, reason, result, purpose } = operation;
  const has = (field: string) => fields.includes(field);
  demand(!has('text') || isWords(text, LONGEST_ANSWER), 'Answer must be 1–2,000 characters');
  demand(!has('reason') || isWords(reason, LONGEST_REASON), 'Reason must be 1–1,000 characters');
  demand(!has('result') || isHexKey(result), 'Invalid result identity');
  demand(!has('purpose') || purpose === 'cancel' || purpose === 'handoff', 'Invalid stop purpose');
}

export const roomActionKey = ({ associationId, id, ...of }: ReviewedRoomAction): string =>
  `${associationKey({ ...of, id: associationId })}:action:${id}`;
