import { hasExactly, hasOnly, isRecord } from '../../check.ts';
import { parseJson } from '../../parse-json.ts';
import { isCalendarDate } from '../document/calendar-date.ts';
import type { CardSnapshot } from '../view.ts';
import { demand, isText, isWords } from './checks.ts';

/** What an agent would change on the card. The person approves each field by itself. */
export type ProposalChange = Partial<Pick<CardSnapshot, 'title' | 'description' | 'dueDate' | 'status'>> & {
  /** A new one. */
  readonly comment?: string;
};

const FORMAT = 'plosket-card-proposal';
const LONGEST_EVIDENCE = 6000;
export const LONGEST_TITLE = 4000;
export const LONGEST_DESCRIPTION = 100_000;
export const LONGEST_COMMENT = 4000;
const LONGEST_STATUS = 80;

/** Null for a text that is written for people. Throws for a proposal that no program can follow. */
export function parseResultEvidence(evidence: string): ProposalChange | null {
  demand(evidence.length <= LONGEST_EVIDENCE, 'Result evidence is too long');
  const value = evidence.trimStart().startsWith('{') ? parseJson(evidence) : null;
  if (!isRecord(value)) return null;
  demand(hasExactly(value, ['format', 'version', 'change']), 'Invalid agent proposal fields');
  demand(value.format === FORMAT && value.version === 1, 'Unsupported agent proposal version');
  return checkProposalChange(value.change);
}

/** Gives a copy. Throws the first fault. */
export function checkProposalChange(value: unknown): ProposalChange {
  demand(isRecord(value), 'Invalid agent proposal');
  const { title, description, dueDate, status, comment } = value;
  const isKnown = hasOnly(value, ['title', 'description', 'dueDate', 'status', 'comment']);
  demand(isKnown, 'Invalid agent proposal fields');
  demand(Object.keys(value).length > 0, 'The proposal has no changes.');
  const has = (field: string) => Object.hasOwn(value, field);
  const isReadable =
    (!has('title') || isWords(title, LONGEST_TITLE)) &&
    (!has('description') || isText(description, LONGEST_DESCRIPTION)) &&
    (!has('status') || isWords(status, LONGEST_STATUS)) &&
    (!has('comment') || isWords(comment, LONGEST_COMMENT));
  demand(isReadable, 'Invalid agent proposal text');
  demand(!has('dueDate') || isDueDate(dueDate), 'Invalid agent proposal date');
  return { ...value };
}

export const isDueDate = (value: unknown): value is CardSnapshot['dueDate'] =>
  value === null || (typeof value === 'string' && isCalendarDate(value));
