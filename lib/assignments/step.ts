import { readInputId } from '../chat/agent-actions.ts';
import { optional, type Reader, type Shaped, shape, textOf } from '../chat/record-shape.ts';
import { hasOnly, isHexKey, isRecord } from '../check.ts';
import { parseJson } from '../parse-json.ts';

/** What one person or agent does with an assignment. No message tells its state: each device works that out from the steps. */
export type AssignmentStep = {
  readonly v: 1;
  readonly assignment: string;
  /** The signer's own name for this step. A repeated try has the same one. */
  readonly request: string;
  /** The id of the previous step's event. Null for the first step. */
  readonly previous: string | null;
  readonly device?: string;
  readonly operation: AssignmentOperation;
};

/** Checks for a text that is not blank and has at most so many UTF-16 code units. */
const words = (most = 2000) => textOf(most, /\S/);
const readId: Reader<string> = (value) => (isHexKey(value) ? value : null);
const readName = textOf(80, /^[\w-]{16,}$/);

const MOST_INPUTS = 8;
const readInputValue = words(1000);
const readInputs: Reader<Readonly<Record<string, string>>> = (value) => {
  const inputs = isRecord(value) ? Object.entries(value) : null;
  if (!inputs || inputs.length > MOST_INPUTS) return null;
  return inputs.every(([id, text]) => readInputId(id) && readInputValue(text))
    ? (value as Record<string, string>)
    : null;
};

const OPERATIONS = {
  create: {
    objective: words(1000),
    criteria: words(),
    owner: readId,
    /** The only device that may start the work. */
    ownerDevice: optional(readId),
    action: optional(words(64)),
    inputs: optional(readInputs),
  },
  claim: { executor: readName, next: words() },
  progress: { executor: readName, text: words(), next: words() },
  block: { executor: readName, question: words() },
  answer: { text: words() },
  result: { executor: readName, summary: words(), evidence: words(6000) },
  accept: { result: readId },
  reject: { result: readId, reason: words() },
  stop: {
    reason: words(),
    purpose: (value: unknown) => (value === 'cancel' || value === 'handoff' ? value : null),
  },
  release: { executor: readName, evidence: words() },
  assign: { owner: readId, ownerDevice: optional(readId), reason: words() },
} as const;

type Table = typeof OPERATIONS;
export type OperationName = keyof Table;
export type AssignmentOperation = {
  readonly [Op in OperationName]: { readonly op: Op } & Shaped<Table[Op]>;
}[OperationName];
export type OperationOf<Op extends OperationName> = Extract<AssignmentOperation, { readonly op: Op }>;

export function isAssignmentOperation(value: unknown): value is AssignmentOperation {
  if (!isRecord(value) || typeof value.op !== 'string' || !Object.hasOwn(OPERATIONS, value.op)) return false;
  const fields = OPERATIONS[value.op as OperationName];
  return hasOnly(value, ['op', ...Object.keys(fields)]) && shape(fields)(value) !== null;
}

const FIELDS = ['v', 'assignment', 'request', 'previous', 'device', 'operation'];

/** Reads the step in an event's text. Whether its signer may take it, `applyStep` decides. */
export function readStep(text: string): AssignmentStep | null {
  const value = parseJson(text);
  if (!isRecord(value) || !hasOnly(value, FIELDS) || value.v !== 1) return null;
  const { assignment, request, previous, device, operation } = value;
  const isNamed = readName(assignment) !== null && readName(request) !== null;
  if (!isNamed || !(device === undefined || isHexKey(device))) return null;
  if (!isAssignmentOperation(operation)) return null;
  const isLinked = operation.op === 'create' ? previous === null : isHexKey(previous);
  return isLinked ? (value as AssignmentStep) : null;
}
