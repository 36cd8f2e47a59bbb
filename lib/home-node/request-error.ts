import { WRONG_CLOCK } from '../room/errors.ts';

export type NodeRefusal = 'unavailable' | 'expired' | 'refused' | 'invalid';

const SENTENCES: Readonly<Record<NodeRefusal, string>> = {
  unavailable: 'Your Quendle node cannot be reached.',
  expired: 'Your access to this node has expired.',
  refused: 'Your Quendle node refused this request.',
  invalid: 'Your Quendle node returned invalid information.',
};

/** Why a request to a home node failed. Its message is the sentence for the person. */
export class NodeRequestError extends Error {
  override readonly name = 'NodeRequestError';
  readonly reason: NodeRefusal;
  /** The HTTP status, or 0 when there was no answer. */
  readonly status: number;
  /** The node's own code for the error. */
  readonly code: string | undefined;

  constructor(reason: NodeRefusal, status = 0, code?: string) {
    super(isAboutDate(status, code) ? WRONG_CLOCK : SENTENCES[reason]);
    this.reason = reason;
    this.status = status;
    this.code = code;
  }
}

/** The signature of each request is checked here before it leaves, so that the node refuses one only for its date. */
const isAboutDate = (status: number, code?: string): boolean => status === 401 || code === 'future';

/** Whether a node has refused a request because this computer's clock is wrong. */
export const isClockRefused = (error: unknown): boolean =>
  error instanceof NodeRequestError && isAboutDate(error.status, error.code);

/** Returns a checked value, or throws when the check has failed. */
export function sound<T>(value: T | null | undefined | false): T {
  if (value === null || value === undefined || value === false) throw new NodeRequestError('invalid');
  return value;
}
