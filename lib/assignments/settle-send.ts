import type { NostrEvent } from '../nostr/event.ts';
import type { Assignment, SignedStep } from './transitions.ts';

/** A step that the person has signed, while it is not known whether the room has it. */
export type UnsentStep = SignedStep & {
  /** The message that carries the step. Null when there is none under the room's present key. */
  readonly envelope: NostrEvent | null;
  /**
   * For a step whose source the person reviewed, such as a card: the source is as it was (`holds`), it has changed and no relay
   * has the step (`gone`), or neither is known yet (`unknown`). `again`: no relay has the step, and the window in which the person
   * reviewed the source is closed, so they have to look at it once more.
   */
  readonly review?: 'holds' | 'gone' | 'unknown' | 'again' | undefined;
  /** No relay has taken the step when it was sent last. */
  readonly hasFailed?: boolean;
};

export type AssignmentsView = {
  /** All steps that relays have of the room's assignments were read. */
  readonly isReady: boolean;
  readonly assignments: readonly Assignment[];
  /** Ids of assignments that lack steps here. The person can act on all others. */
  readonly incomplete: readonly string[];
  readonly unsent: readonly UnsentStep[];
  readonly error: string | null;
};

/** What this device does next with a step that no relay has confirmed. */
export function settleSend(
  { event, step, envelope, review }: UnsentStep,
  now: AssignmentsView,
): 'delivered' | 'send' | 'seal anew' | 'drop' | 'wait' {
  const assignment = now.assignments.find(({ id }) => id === step.assignment);
  if (assignment?.history.some(({ id }) => id === event.id)) return 'delivered';
  if (!now.isReady || now.incomplete.includes(step.assignment)) return 'wait';
  if (review === 'unknown' || review === 'again') return 'wait';
  // beside a step that came meanwhile, this one would bring the assignment into conflict
  const isOvertaken = (assignment?.head ?? null) !== step.previous || assignment?.status === 'conflicted';
  if (isOvertaken || review === 'gone') return 'drop';
  return envelope ? 'send' : 'seal anew';
}
