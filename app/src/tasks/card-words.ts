import { needsPerson } from '../../../lib/assignments/attention.ts';
import type { Assignment, AssignmentStatus } from '../../../lib/assignments/transitions.ts';
import { criteriaForPeople } from './offers.ts';

type Words = {
  /** The person whose picture stands on the card. */
  readonly person: string;
  /** That person's name, and what they do. */
  readonly who: string;
  readonly heading: string;
  readonly lines: readonly string[];
};

/** What the owner does: first as other people read it, then as the owner does. */
const OF_OWNER: Readonly<Record<AssignmentStatus, readonly [string, string]>> = {
  offered: ['has not started', 'have not started'],
  running: ['is at it', 'are at it'],
  blocked: ['asks', 'have asked'],
  review: ['is done', 'are done'],
  accepted: ['has done it', 'have done it'],
  stopping: ['is asked to stop', 'are asked to stop'],
  stopped: ['has stopped', 'have stopped'],
  cancelled: ['need not do it', 'need not do it'],
  conflicted: ['must stop', 'must stop'],
};

/** The heading is the question, if there is one, or the objective. No line repeats another. */
export function cardWords(assignment: Assignment, me: string, nameOf: (person: string) => string): Words {
  const { objective, criteria, status, owner, creator, next, progress, question, answer, result } = assignment;
  const isOffered = owner === me && creator !== me && status === 'offered';
  const isMine = owner === me;
  const person = isOffered ? creator : owner;
  const who = isOffered
    ? `${nameOf(creator)} asks you`
    : `${isMine ? 'You' : nameOf(owner)} ${OF_OWNER[status][isMine ? 1 : 0]}`;
  const acceptance = `Acceptance: ${criteriaForPeople(criteria)}`;
  if (status === 'blocked' && question)
    return { person, who, heading: question, lines: present([objective, acceptance, progress]) };
  const outcome = result ? [result.summary, result.evidence] : [next, progress, answer && `Answer: ${answer}`];
  const isObvious = !result && needsPerson(assignment, me) && status === 'offered';
  return { person, who, heading: objective, lines: present([acceptance, ...(isObvious ? outcome.slice(1) : outcome)]) };
}

const present = (lines: readonly (string | undefined)[]): readonly string[] => lines.flatMap((line) => line || []);
