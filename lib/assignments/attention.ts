import type { Assignment } from './transitions.ts';

const DECISIONS: { readonly [Status in Assignment['status']]?: (assignment: Assignment) => string } = {
  blocked: ({ question }) => `Answer: ${question}`,
  review: ({ objective }) => `Review: ${objective}`,
  stopped: ({ objective }) => `Choose the next owner: ${objective}`,
  conflicted: ({ objective }) => `Resolve conflicting updates: ${objective}`,
};

/** The decision that the assignment's creator has to make, or null when there is none. */
export const assignmentAttention = (assignment: Assignment): string | null =>
  DECISIONS[assignment.status]?.(assignment) ?? null;

/** Whether the assignment waits for this person. */
export const needsPerson = (assignment: Assignment, person: string): boolean =>
  (assignment.creator === person && assignmentAttention(assignment) !== null) ||
  (assignment.owner === person && (assignment.status === 'offered' || assignment.status === 'stopping'));
