import { assignmentAttention } from '../../../../lib/assignments/attention.ts';
import type { Assignment, AssignmentStatus } from '../../../../lib/assignments/transitions.ts';

const OF_OWNER: { readonly [Status in AssignmentStatus]?: string } = {
  offered: 'Choose whether to start this work',
  stopping: 'Confirm work has stopped',
};

/** What the person has to decide, for exactly those assignments that wait for them. Null for all others. */
export const workspaceDecision = (assignment: Assignment, person: string): string | null =>
  (assignment.creator === person && assignmentAttention(assignment)) ||
  (assignment.owner === person && OF_OWNER[assignment.status]) ||
  null;

/** The columns in their order on screen. Cancelled work is in none of them. */
export const COLUMNS = ['Queued', 'In progress', 'Blocked', 'Review', 'Done', 'Stopped'] as const;
export type Column = (typeof COLUMNS)[number];

const COLUMN_OF: { readonly [Status in AssignmentStatus]?: Column } = {
  offered: 'Queued',
  running: 'In progress',
  blocked: 'Blocked',
  review: 'Review',
  accepted: 'Done',
};

export const columnOf = ({ status }: Assignment): Column | null =>
  status === 'cancelled' ? null : (COLUMN_OF[status] ?? 'Stopped');

/** Whether its owner or its creator still has something to do or to decide. */
export const isActive = ({ status }: Assignment): boolean => status !== 'accepted' && status !== 'cancelled';

/** The word with which a row says what the person has to decide. */
export const DECISION_WORDS: Readonly<Record<AssignmentStatus, string>> = {
  offered: 'Offered',
  running: 'In progress',
  blocked: 'Question',
  review: 'Review',
  accepted: 'Done',
  stopping: 'Stop',
  stopped: 'Next owner',
  cancelled: 'Cancelled',
  conflicted: 'Conflict',
};
