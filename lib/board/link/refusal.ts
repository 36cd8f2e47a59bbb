import { messageOf } from '../../message-of.ts';
import { MOST_MEMBERS } from '../record/check-record.ts';

/** The reasons for which a link does not lead onto its board. */
export type JoinRefusalReason =
  | 'closed'
  | 'retired'
  | 'older-link'
  | 'removed-since'
  | 'link-not-current'
  | 'full'
  | 'unsupported'
  | 'contested'
  | 'unreachable'
  | 'ended-copy';

export class JoinRefusal extends Error {
  override readonly name = 'JoinRefusal';
  readonly reason: JoinRefusalReason;

  constructor(reason: JoinRefusalReason, detail?: string) {
    super(`Join refused (${reason})${detail ? `: ${detail}` : ''}`);
    this.reason = reason;
  }
}

/** Why this device cannot join for now. Its message is the sentence for the person, unlike that of other errors. */
export class JoinProblem extends Error {
  override readonly name = 'JoinProblem';
}

const TEXTS: Readonly<Record<JoinRefusalReason | 'waiting', (board: string) => string>> = {
  waiting: (board) =>
    `Waiting for whoever looks after ${board} to open it. Plosket keeps trying while this page is open.`,
  retired: (board) => `This invite link no longer works. ${askFor(board)}`,
  'link-not-current': (board) =>
    capitalised(`${board}’s key has changed since this link was made, so it no longer works. ${askFor(board)}`),
  'removed-since': (board) => `You were removed from ${board} after this link was made.`,
  closed: (board) => capitalised(`${board} has been closed, so nobody can join it.`),
  contested: (board) =>
    `This invite link can’t be used: someone else who holds ${board}’s key has changed it. ${askFor(board)}`,
  full: (board) => capitalised(`${board} is full (${MOST_MEMBERS} people). Ask whoever looks after it to make room.`),
  unsupported: () => 'This invite link needs a newer version of Plosket.',
  unreachable: () => 'Couldn’t join. The relays in this link didn’t answer. Try again.',
  'ended-copy': (board) => `To join ${board} again on this device, remove the read-only copy first.`,
  'older-link': (board) =>
    `A newer invite link for ${board} was already opened on this device. Open that link instead.`,
};

const OFFLINE = 'You’re offline. Joining needs a connection.';
const NOT_JOINED = 'Couldn’t join. Try again, and approve the request if your signer asks.';
const WITH_SENTENCE: ReadonlySet<string | undefined> = new Set(['JoinProblem', 'RelaySizeAdmissionError']);

/** The sentence for the person. `name` is the board's, as far as it is known. */
export const joinRefusalText = (reason: JoinRefusalReason | 'waiting', name: string): string =>
  TEXTS[reason](name.trim() || 'this board');

/** The sentence for the person, for any failure. */
export function joinFailureText(
  failure: unknown,
  { name, isOnline }: { readonly name: string; readonly isOnline: boolean },
): string {
  const reason = joinRefusalReason(failure);
  if (reason && (reason !== 'unreachable' || isOnline)) return joinRefusalText(reason, name);
  if (WITH_SENTENCE.has((failure as Partial<Error> | null)?.name)) return messageOf(failure);
  return isOnline ? NOT_JOINED : OFFLINE;
}

/** The reason in a failure, which may come from another window. */
export function joinRefusalReason(failure: unknown): JoinRefusalReason | null {
  const { name, reason } = (failure ?? {}) as Partial<JoinRefusal>;
  return name === 'JoinRefusal' && reason !== undefined && Object.hasOwn(TEXTS, reason) ? reason : null;
}

const askFor = (board: string) => `Ask whoever looks after ${board} for a new one.`;

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
