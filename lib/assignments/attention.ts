import type { Assignment } from './transitions.ts';

const DECISIONS: { readonly [Status in Assignment['status']]?: (assignment: Assignment) => string } = {
  blocked: ({ question }) => `Answer: ${question}`,
  review: ({ objective }) => `Review: ${objective}`,
  stopped: ({ objective }) => `Choose the next owner: ${objective}`,
  conflicted: ({ objective }) => `Resolve conflicting updates: ${objective}`,
};

/** What its creator has to decide, or null while nobody waits for them. */
export const assignmentAttention = (assignment: Assignment): string | null =>
  DECISIONS[assignment.status]?.(assignment) ?? null;

/** Whether it goes on only with something that this person does. */
export const needsPerson = (assignment: Assignment, person: string): boolean =>
  (assignment.creator === person && assignmentAttention(assignment) !== null) ||
  (assignment.owner === person && (assignment.status === 'offered' || assignment.status === 'stopping'));
