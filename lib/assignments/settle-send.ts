import type { NostrEvent } from '../nostr/event.ts';
import type { Assignment, SignedStep } from './transitions.ts';

/** A step that its person has signed, and of which nobody knows yet whether the room has it. */
export type UnsentStep = SignedStep & {
  /** The message that carries it. Null when there is none that the room could open now. */
  readonly envelope: NostrEvent | null;
  /**
   * Of what was reviewed elsewhere first, such as a card: whether it still stands as it was (`holds`), does no more and has reached
   * nobody (`gone`), or whether that is not known yet.
   */
  readonly review?: 'holds' | 'gone' | 'unknown' | undefined;
};

export type AssignmentsView = {
  /** What relays have of the room's assignments has been read. */
  readonly isReady: boolean;
  readonly assignments: readonly Assignment[];
  /** Ids of assignments of which steps are missing here. They alone can't be acted on. */
  readonly incomplete: readonly string[];
  readonly unsent: readonly UnsentStep[];
  readonly error: string | null;
};

/** What becomes of a step that no relay has confirmed. */
export function settleSend(
  { event, step, envelope, review }: UnsentStep,
  now: AssignmentsView,
): 'delivered' | 'send' | 'seal anew' | 'drop' | 'wait' {
  const assignment = now.assignments.find(({ id }) => id === step.assignment);
  if (assignment?.history.some(({ id }) => id === event.id)) return 'delivered';
  if (!now.isReady || now.incomplete.includes(step.assignment) || review === 'unknown') return 'wait';
  // beside the step that came meanwhile, it would end the work for everybody
  const isOvertaken = (assignment?.head ?? null) !== step.previous || assignment?.status === 'conflicted';
  if (isOvertaken || review === 'gone') return 'drop';
  return envelope ? 'send' : 'seal anew';
}
