import { hasExactly, isHexKey, isPositiveInteger, isRecord, isWholeNumber } from '../../check.ts';
import { isBoardId as isUuid } from '../encoding/scope.ts';
import type { CardSnapshot } from '../view.ts';
import { demand, isIdentifier, isText } from './checks.ts';
import type { CardDisclosure } from './disclosure.ts';
import { checkProposalChange, isDueDate, LONGEST_DESCRIPTION, LONGEST_TITLE, type ProposalChange } from './proposal.ts';

/** Which changes a person approved for a card, and of which result they are. */
export type ApplicationBinding = Pick<CardDisclosure, 'person' | 'boardId' | 'device' | 'cardId'> & {
  /** The id of the request. Trying again with the same id does it once. */
  readonly requestId: string;
  /** Milliseconds. */
  readonly approvedUntil: number;
  readonly source: ResultSource;
  /** The card as the person saw it. */
  readonly expected: ExpectedCard;
  readonly change: ProposalChange;
};

export type ResultSource = {
  readonly room: string;
  readonly assignment: string;
  readonly attempt: number;
  readonly head: string;
  readonly result: string;
  readonly resultHash: string;
  readonly owner: string;
  readonly ownerDevice: string;
  readonly disclosureHash: string;
  /** The id of the offer. */
  readonly associationId: string;
};

type ExpectedCard = Pick<CardSnapshot, 'title' | 'description' | 'dueDate' | 'status'>;

const MEMBERS = ['requestId', 'person', 'boardId', 'device', 'cardId', 'approvedUntil', 'source', 'expected', 'change'];
const SOURCE_KEYS = ['room', 'assignment', 'head', 'result', 'resultHash', 'owner', 'ownerDevice', 'disclosureHash'];
const ASSOCIATION_ID = /^[0-9a-f-]{36}$/;

/** Gives a copy. Throws the first fault. */
export function checkApplicationBinding(value: unknown): ApplicationBinding {
  demand(isRecord(value), 'Invalid agent proposal');
  demand(hasExactly(value, MEMBERS), 'Invalid agent proposal fields');
  const { requestId, person, cardId, approvedUntil, boardId, device, source, expected } = value;
  const isNamed = isUuid(requestId) && isHexKey(person) && isIdentifier(cardId) && isWholeNumber(approvedUntil);
  demand(isNamed, 'Invalid application binding');
  demand(isIdentifier(boardId) && isHexKey(device), 'Invalid board or device binding');
  checkSource(source);
  demand(isExpectedCard(expected), 'Invalid expected card state');
  const change = checkProposalChange(value.change);
  return { ...(structuredClone(value) as ApplicationBinding), change };
}

function checkSource(source: unknown): void {
  const isWhole = isRecord(source) && hasExactly(source, [...SOURCE_KEYS, 'attempt', 'associationId']);
  demand(isWhole && SOURCE_KEYS.every((name) => isHexKey(source[name])), 'Invalid result binding');
  const { associationId, attempt } = source;
  const isNamed = typeof associationId === 'string' && ASSOCIATION_ID.test(associationId);
  demand(isNamed, 'Invalid disclosure association');
  demand(isPositiveInteger(attempt), 'Invalid result attempt');
}

function isExpectedCard(value: unknown): value is ExpectedCard {
  if (!isRecord(value) || !hasExactly(value, ['title', 'description', 'dueDate', 'status'])) return false;
  const { title, description, dueDate, status } = value;
  const isReadable = isText(title, LONGEST_TITLE) && isText(description, LONGEST_DESCRIPTION);
  return isReadable && isDueDate(dueDate) && isIdentifier(status);
}
