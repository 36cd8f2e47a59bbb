/*
 * Works out the state of an assignment from its signed steps. `applyStep` takes the state so far,
 * null before the first step, and returns the next one, or null when the step does not count. The
 * first step goes through `begin`; for the others a row of `TRANSITIONS` says who may sign, from
 * which statuses, and which fields change. The steps form a chain, each naming the present `head`
 * as its `previous`, so they have to be applied in that order. A state is copied and not changed
 * in place, and the history is left to the caller.
 */
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { AssignmentOperation, AssignmentStep, OperationName, OperationOf } from './step.ts';

/** A step that was checked when it arrived. */
export type SignedStep = {
  readonly event: NostrEvent;
  readonly step: AssignmentStep;
};

/**
 * `stopped` is no end, since `assign` leads from there back to `offered`. No transition below
 * leads to `conflicted`, so it has to be set outside `applyStep`.
 */
export type AssignmentStatus =
  'offered' | 'running' | 'blocked' | 'review' | 'accepted' | 'stopping' | 'stopped' | 'cancelled' | 'conflicted';

export type Assignment = {
  readonly id: string;
  readonly room: string;
  readonly creator: string;
  readonly owner: string;
  /** The only device of the owner that may start the work. */
  readonly ownerDevice?: string | undefined;
  readonly objective: string;
  readonly criteria: string;
  readonly action?: string | undefined;
  readonly inputs?: Readonly<Record<string, string>> | undefined;
  readonly status: AssignmentStatus;
  /** The id of the last step's event. */
  readonly head: string;
  /** Rises whenever the work begins anew. */
  readonly attempt: number;
  /** One line about what happens next. */
  readonly next: string;
  /**
   * The text of the latest `progress` step, until the evidence of a `release` replaces it. Empty
   * at first.
   */
  readonly progress: string;
  /** Oldest first. */
  readonly history: readonly PastStep[];
  /** The id of the present run of the work. */
  readonly executor?: string | undefined;
  /**
   * Only `answer` and `assign` clear it, so it outlasts a stop.
   */
  readonly question?: string | undefined;
  readonly answer?: string | undefined;
  readonly result?: { readonly id: string; readonly summary: string; readonly evidence: string } | undefined;
  readonly stop?: Omit<OperationOf<'stop'>, 'op'> | undefined;
};

/**
 * `settleSend` takes a step as delivered when its event id is here, and `stepsToForget` finds
 * loose steps by the same ids.
 */
export type PastStep = {
  readonly id: string;
  readonly by: string;
  readonly at: Seconds;
  readonly operation: AssignmentOperation;
};

/** The assignment without its history. */
export type AssignmentState = Omit<Assignment, 'history'>;

/** No step follows one of these. */
export const FINAL: ReadonlySet<AssignmentStatus> = new Set(['accepted', 'cancelled', 'conflicted']);

/**
 * `change` returns only the fields that differ. A field given as undefined is cleared, while one
 * left out keeps its value.
 */
type Transition<Op extends OperationName> = {
  /** The executor is the owner, in the run that they have started. */
  readonly by: 'creator' | 'owner' | 'executor';
  readonly from: readonly AssignmentStatus[];
  allows?(state: AssignmentState, operation: OperationOf<Op>, step: AssignmentStep): boolean;
  change(state: AssignmentState, operation: OperationOf<Op>, eventId: string): Partial<AssignmentState>;
};

/**
 * In `review` the last step is the result itself, so a decision names the same event in `result`
 * and in `previous`.
 */
const isPresentResult = (state: AssignmentState, { result }: { readonly result: string }) =>
  state.result?.id === result;

const TRANSITIONS: { readonly [Op in Exclude<OperationName, 'create'>]: Transition<Op> } = {
  claim: {
    by: 'owner',
    from: ['offered'],
    // Once the owner is bound to a device, a claim that names no device fails too.
    allows: ({ ownerDevice }, _operation, { device }) => ownerDevice === undefined || device === ownerDevice,
    change: (_state, { executor, next }) => ({ status: 'running', executor, next }),
  },
  progress: {
    by: 'executor',
    from: ['running'],
    change: (_state, { text, next }) => ({ progress: text, next }),
  },
  block: {
    by: 'executor',
    from: ['running'],
    change: (_state, { question }) => ({ status: 'blocked', question, next: 'Waiting for an answer' }),
  },
  answer: {
    by: 'creator',
    from: ['blocked'],
    change: (_state, { text }) => ({
      status: 'running',
      answer: text,
      question: undefined,
      next: 'Continue with the answer',
    }),
  },
  result: {
    by: 'executor',
    from: ['running'],
    // Keeps the id of this step's event, which `accept` and `reject` have to name.
    change: (_state, { summary, evidence }, id) => ({
      status: 'review',
      result: { id, summary, evidence },
      next: 'Review the result',
    }),
  },
  accept: {
    by: 'creator',
    from: ['review'],
    allows: isPresentResult,
    change: () => ({ status: 'accepted', next: 'Result accepted' }),
  },
  reject: {
    by: 'creator',
    from: ['review'],
    allows: isPresentResult,
    // The owner and their device stay. With the executor cleared, the work needs a new claim:
    // attempt 1 becomes an offered attempt 2.
    change: ({ attempt }, { reason }) => ({
      status: 'offered',
      attempt: attempt + 1,
      next: reason,
      executor: undefined,
      result: undefined,
    }),
  },
  stop: {
    by: 'creator',
    from: ['offered', 'running', 'blocked', 'review'],
    // A run that has begun can only be ended by its executor, so it waits in `stopping` for a
    // `release`. When nothing was claimed yet, or the result is already in, the stop takes effect
    // at once.
    change({ status }, { purpose, reason }): Partial<AssignmentState> {
      const stop: AssignmentState['stop'] = { purpose, reason };
      const isAtWork = status === 'running' || status === 'blocked';
      if (isAtWork) return { status: 'stopping', stop, next: 'Waiting for the owner to confirm work has stopped' };
      return { status: purpose === 'cancel' ? 'cancelled' : 'stopped', stop, next: reason };
    },
  },
  release: {
    by: 'executor',
    from: ['stopping'],
    change: ({ stop }, { evidence }) =>
      stop?.purpose === 'cancel'
        ? { status: 'cancelled', progress: evidence, next: 'Cancelled; execution stopped' }
        : { status: 'stopped', progress: evidence, next: 'Choose the next owner' },
  },
  assign: {
    by: 'creator',
    from: ['stopped'],
    allows: ({ stop }) => stop?.purpose === 'handoff',
    // `ownerDevice` is set even when it is undefined, or the new owner would stay bound to the
    // former owner's device. `progress` is kept, so the evidence of the release is still there for
    // the next run.
    change: ({ attempt }, { owner, ownerDevice, reason }) => ({
      status: 'offered',
      owner,
      ownerDevice,
      attempt: attempt + 1,
      next: reason,
      executor: undefined,
      stop: undefined,
      question: undefined,
      answer: undefined,
      result: undefined,
    }),
  },
};

/** Null when the step does not follow, or when its signer may not make it. */
export function applyStep(state: AssignmentState | null, { event, step }: SignedStep, room: string) {
  const { operation, previous } = step;
  if (!state) return operation.op === 'create' ? begin(event, step.assignment, operation, room) : null;
  // Of two steps that name the same `previous`, the one applied first moves `head`, and the other
  // gets null here.
  if (operation.op === 'create' || previous !== state.head || FINAL.has(state.status)) return null;
  // the compiler cannot see that the row belongs to the operation
  const { by, from, allows, change } = TRANSITIONS[operation.op] as Transition<OperationName>;
  if (!isBy(by, state, event.pubkey, operation) || !from.includes(state.status)) return null;
  if (allows?.(state, operation, step) === false) return null;
  // `head` comes last and is the id that the next step has to name.
  return Object.assign({}, state, change(state, operation, event.id), { head: event.id });
}

/**
 * An executor's step needs the owner's signature and the name of the present run. A step from a
 * run before a `reject` or `assign` no longer matches, as the name was cleared or replaced by a
 * later claim.
 */
function isBy(role: 'creator' | 'owner' | 'executor', state: AssignmentState, signer: string, operation: object) {
  if (role === 'creator') return signer === state.creator;
  const isExecutor = 'executor' in operation && operation.executor === state.executor;
  return signer === state.owner && (role === 'owner' || isExecutor);
}

/**
 * The id is the name given in the step, while `head` is the id of the event.
 */
const begin = (event: NostrEvent, id: string, operation: OperationOf<'create'>, room: string): AssignmentState => ({
  id,
  room,
  creator: event.pubkey,
  owner: operation.owner,
  ownerDevice: operation.ownerDevice,
  objective: operation.objective,
  criteria: operation.criteria,
  action: operation.action,
  inputs: operation.inputs,
  status: 'offered',
  head: event.id,
  attempt: 1,
  next: 'Waiting for the owner to start',
  progress: '',
});
