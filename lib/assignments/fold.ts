import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { AssignmentStep } from './step.ts';
import {
  type Assignment,
  type AssignmentState,
  applyStep,
  FINAL,
  type PastStep,
  type SignedStep,
} from './transitions.ts';

/** A step in this device's storage. */
export type KnownStep = SignedStep & {
  /** This device got the step after its signer was removed, who may have written it only then and dated it back. */
  readonly isLate: boolean;
  /** When this device got the step. Earlier versions did not keep that. */
  readonly heardAt?: Seconds | undefined;
  /**
   * The message that carried the step. Kept once the signer was removed: their own device does not send the step again when relays
   * lose it, so other members do.
   */
  readonly sealed?: NostrEvent | undefined;
};

export type Folded = {
  /** Null while the first step is missing. */
  readonly assignment: Assignment | null;
  /** The creator or the owner has gone on from a step that is missing here. */
  readonly isIncomplete: boolean;
  /** Steps that can never count, whichever steps still come. */
  readonly refused: readonly KnownStep[];
};

/**
 * Works out how an assignment stands, the same from any order of its steps. Each step names the one that its signer saw last. Two
 * that follow the same one end the assignment, since they have no order.
 */
export function foldAssignment(
  steps: Iterable<KnownStep>,
  roomId: string,
  isRemoved: (person: string) => boolean,
): Folded {
  const byId = new Map(Array.from(steps, (known) => [known.event.id, known]));
  const byPrevious = new Map<string | null, KnownStep[]>();
  for (const known of byId.values()) {
    const { previous } = known.step;
    const beside = byPrevious.get(previous);
    if (beside) beside.push(known);
    else byPrevious.set(previous, [known]);
  }
  const confirmed = seenByOthers(byId);
  const refused: KnownStep[] = [];
  const requests = new Set<string>();
  const history: PastStep[] = [];
  let state: AssignmentState | null = null;

  /** The steps that may come next, each with the state to which it leads. */
  function following(state: AssignmentState | null) {
    const found: { readonly known: KnownStep; readonly next: AssignmentState }[] = [];
    for (const known of byPrevious.get(state?.head ?? null) ?? []) {
      const next = requests.has(requestOf(known)) ? null : applyStep(state, known, roomId);
      if (!next) refused.push(known);
      else if (!known.isLate || confirmed.has(known.event.id)) found.push({ known, next });
    }
    const ofMembers = found.filter(({ known }) => !isRemoved(known.event.pubkey));
    return ofMembers.length > 0 ? ofMembers : found;
  }

  for (;;) {
    const [first, second] = following(state).sort((a, b) => (a.known.event.id < b.known.event.id ? -1 : 1));
    if (!first) break;
    if (second) {
      state = Object.assign({}, state ?? first.next, CONFLICT);
      if (history.length === 0) history.push(pastStep(first.known));
      break;
    }
    state = first.next;
    requests.add(requestOf(first.known));
    history.push(pastStep(first.known));
  }

  if (!state) return { assignment: null, isIncomplete: false, refused };
  const { creator, owner, status } = state;
  const isIncomplete =
    !FINAL.has(status) &&
    [...byId.values()].some(
      ({ event, step, isLate }) =>
        !isLate && step.previous && !byId.has(step.previous) && [creator, owner].includes(event.pubkey),
    );
  return { assignment: Object.assign(state, { history }), isIncomplete, refused };
}

const CONFLICT = {
  status: 'conflicted',
  next: 'Conflicting updates; execution must stop for reconciliation',
} as const;

const requestOf = ({ event, step }: KnownStep): string => `${event.pubkey} ${step.request}`;

const pastStep = ({ event, step }: { readonly event: NostrEvent; readonly step: AssignmentStep }): PastStep => ({
  id: event.id,
  by: event.pubkey,
  at: event.created_at,
  operation: step.operation,
});

/** The late steps that were there in time, because the creator or an owner has gone on from them. */
function seenByOthers(byId: ReadonlyMap<string, KnownStep>): ReadonlySet<string> {
  const all = [...byId.values()];
  const seen = new Set<string>();
  if (!all.some(({ isLate }) => isLate)) return seen;
  const takePart = new Set(
    all.flatMap(({ event, step: { operation } }) => {
      if (operation.op === 'create') return [event.pubkey, operation.owner];
      return operation.op === 'assign' ? [operation.owner] : [];
    }),
  );
  for (const { event, step, isLate } of all) {
    if (isLate || !takePart.has(event.pubkey)) continue;
    let before = byId.get(step.previous ?? '');
    while (before?.isLate && !seen.has(before.event.id)) {
      seen.add(before.event.id);
      before = byId.get(before.step.previous ?? '');
    }
  }
  return seen;
}
