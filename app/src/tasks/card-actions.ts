import type { AssignmentOperation } from '../../../lib/assignments/step.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import type { TaskPerson } from './offers.ts';

/** Something that the person can do with a task. */
export type CardAction = {
  /** The words on the action's button. */
  readonly label: string;
  /** What the action's text field asks for. Absent when the action needs no text. */
  readonly note?: string;
  /** The work waits for this action. Actions that it does not wait for stand in the card's menu. */
  readonly isDue: boolean;
  readonly isPrimary: boolean;
  /** `text` is the note, or the next owner. */
  operation(text: string): AssignmentOperation;
};

export const CHOOSE_OWNER = 'Next owner';

/** The actions with a note. */
const LABELS = {
  claim: 'Start work',
  block: 'Ask a question',
  result: 'Submit for review',
  release: 'Confirm work stopped',
  answer: 'Send answer',
  reject: 'Request changes',
  cancel: 'Cancel assignment',
  handoff: 'Request handoff',
} as const;

/** What the person has written for a step, and the label of the action by which they made it. Null for a step without a note. */
export function noteIn(operation: AssignmentOperation): { readonly label: string; readonly text: string } | null {
  switch (operation.op) {
    case 'claim':
      return { label: LABELS.claim, text: operation.next };
    case 'block':
      return { label: LABELS.block, text: operation.question };
    case 'result':
    case 'release':
      return { label: LABELS[operation.op], text: operation.evidence };
    case 'answer':
      return { label: LABELS.answer, text: operation.text };
    case 'reject':
      return { label: LABELS.reject, text: operation.reason };
    case 'stop':
      return { label: LABELS[operation.purpose], text: operation.reason };
    default:
      return null;
  }
}

/** `newId` names a run of the work. */
export function cardActions(
  assignment: Assignment,
  me: Pick<TaskPerson, 'pubkey' | 'agent'>,
  people: readonly TaskPerson[],
  newId: () => string,
): readonly CardAction[] {
  const isOwner = assignment.owner === me.pubkey && !me.agent;
  return [
    ...(assignment.creator === me.pubkey ? forCreator(assignment, people) : []),
    ...(isOwner ? forOwner(assignment, newId) : []),
  ];
}

const due = { isDue: true, isPrimary: true };

function forCreator({ status, result }: Assignment, people: readonly TaskPerson[]): readonly CardAction[] {
  const stop = (label: string, note: string, purpose: 'cancel' | 'handoff'): CardAction => ({
    label,
    note,
    isDue: false,
    isPrimary: false,
    operation: (reason) => ({ op: 'stop', reason, purpose }),
  });
  const manage = [
    stop(LABELS.cancel, 'Reason for cancellation', 'cancel'),
    stop(LABELS.handoff, 'Reason for handing over', 'handoff'),
  ];
  if (status === 'review' && result) {
    return [
      { label: 'Accept this result', ...due, operation: () => ({ op: 'accept', result: result.id }) },
      {
        label: LABELS.reject,
        note: 'What needs changing?',
        isDue: true,
        isPrimary: false,
        operation: (reason) => ({ op: 'reject', result: result.id, reason }),
      },
      ...manage,
    ];
  }
  if (status === 'blocked') {
    const answer = (text: string) => ({ op: 'answer', text }) as const;
    return [{ label: LABELS.answer, note: 'Answer for the owner', ...due, operation: answer }, ...manage];
  }
  if (status === 'offered' || status === 'running') return manage;
  if (status !== 'stopped') return [];
  return [
    {
      label: 'Hand over',
      note: CHOOSE_OWNER,
      ...due,
      operation(owner) {
        const ownerDevice = people.find(({ pubkey }) => pubkey === owner)?.ownerDevice;
        const reason = 'Handed over after confirmed stop';
        return { op: 'assign', owner, ...(ownerDevice && { ownerDevice }), reason };
      },
    },
  ];
}

function forOwner({ status, executor }: Assignment, newId: () => string): readonly CardAction[] {
  if (status === 'offered') {
    const start = (next: string) => ({ op: 'claim', executor: newId(), next }) as const;
    return [{ label: LABELS.claim, note: 'Your next action', ...due, operation: start }];
  }
  if (!executor) return [];
  if (status === 'running') {
    return [
      {
        label: LABELS.result,
        note: 'Result and evidence',
        ...due,
        operation: (evidence) => ({ op: 'result', executor, summary: 'Work ready for review', evidence }),
      },
      {
        label: LABELS.block,
        note: 'What do you need?',
        isDue: true,
        isPrimary: false,
        operation: (question) => ({ op: 'block', executor, question }),
      },
    ];
  }
  if (status !== 'stopping') return [];
  const release = (evidence: string) => ({ op: 'release', executor, evidence }) as const;
  return [{ label: LABELS.release, note: 'What confirms it has stopped?', ...due, operation: release }];
}
