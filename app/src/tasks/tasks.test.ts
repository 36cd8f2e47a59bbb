import { expect, test } from 'vitest';
import { isAssignmentOperation } from '../../../lib/assignments/step.ts';
import type { Assignment, AssignmentStatus } from '../../../lib/assignments/transitions.ts';
import { cardActions } from './card-actions.ts';
import { cardWords } from './card-words.ts';
import { columnOf, workspaceDecision } from './everywhere/decisions.ts';
import { criteriaForPeople, criteriaLeft, EMPTY_DRAFT, offerMessage, offerTo, toOperation } from './offers.ts';

const [ANN, BEN, ROBIN] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const summary = {
  id: 'summary',
  label: 'Write a summary',
  description: 'One page',
  inputs: [{ id: 'reader', label: 'For whom?', required: false }],
};
const people = [
  { pubkey: ANN, label: 'Ann', agent: false, actions: [] },
  { pubkey: BEN, label: 'Ben', agent: false, actions: [] },
  { pubkey: ROBIN, label: 'Robin', agent: true, actions: [summary], ownerDevice: 'd'.repeat(64) },
];
const nameOf = (person: string) => people.find(({ pubkey }) => pubkey === person)?.label ?? '';

const assignment = (status: AssignmentStatus, more: Partial<Assignment> = {}): Assignment => ({
  id: 'e'.repeat(64),
  room: 'f'.repeat(64),
  creator: ANN,
  owner: BEN,
  objective: 'Sow the beans',
  criteria: 'Two rows',
  status,
  head: '1'.repeat(64),
  attempt: 1,
  next: 'Fetch the rake',
  progress: 'One row',
  history: [],
  executor: 'executor-0000000001',
  question: status === 'blocked' ? 'How deep?' : undefined,
  result: status === 'review' ? { id: '2'.repeat(64), summary: 'Sown', evidence: 'A photo' } : undefined,
  ...more,
});

test('a task about a message says to agents where it is, and to people only what counts', () => {
  const source = { id: 'm1', participant: BEN, channel: 'chat', author: 'Ben', text: 'My notes are long' };
  const draft = offerMessage(source, true, people);
  expect(draft).toMatchObject({ owner: ROBIN, criteria: 'Return the key points, decisions and next steps.' });
  const { criteria, ownerDevice } = toOperation(draft, people);
  expect(criteria.split('\n')).toEqual([
    'Source channel: chat',
    'Message ID: m1',
    `Author: ${BEN}`,
    expect.stringMatching(/^Read this exact source .* Return the key points, decisions and next steps\.$/),
  ]);
  expect(ownerDevice).toBe('d'.repeat(64));
  expect(criteriaForPeople(criteria)).toBe(draft.criteria);
  const longest = { ...draft, criteria: 'x'.repeat(criteriaLeft(draft)) };
  expect(isAssignmentOperation(toOperation(longest, people))).toBe(true);
});

test('an action goes along with what was said for it, while the agent offers it', () => {
  expect(offerTo(ROBIN, 'gone', people)).toBeNull();
  const draft = { ...EMPTY_DRAFT, ...offerTo(ROBIN, 'summary', people), objective: 'Write', criteria: 'One page' };
  const inputs = { reader: 'Clara', other: 'x' };
  expect(toOperation({ ...draft, inputs }, people)).toMatchObject({ action: 'summary', inputs: { reader: 'Clara' } });
  expect(toOperation({ ...draft, owner: BEN }, people).action).toBeUndefined();
});

test('each sees what they can do, and what waits for them', () => {
  const rows: readonly [AssignmentStatus, string, string, string | null, string | null, string | null][] = [
    ['offered', '', 'Start work', null, 'Choose whether to start this work', 'Queued'],
    ['running', '', 'Submit for review, Ask a question', null, null, 'In progress'],
    ['blocked', 'Send answer', '', 'Answer: How deep?', null, 'Blocked'],
    ['review', 'Accept this result, Request changes', '', 'Review: Sow the beans', null, 'Review'],
    ['stopping', '', 'Confirm work stopped', null, 'Confirm work has stopped', 'Stopped'],
    ['stopped', 'Hand over', '', 'Choose the next owner: Sow the beans', null, 'Stopped'],
    ['conflicted', '', '', 'Resolve conflicting updates: Sow the beans', null, 'Stopped'],
    ['accepted', '', '', null, null, 'Done'],
    ['cancelled', '', '', null, null, null],
  ];
  const due = (status: AssignmentStatus, pubkey: string) =>
    cardActions(assignment(status), { pubkey, agent: false }, people, () => 'executor-0000000002').flatMap((action) => {
      expect(isAssignmentOperation(action.operation(action.note === 'Next owner' ? ROBIN : 'Words'))).toBe(true);
      return action.isDue ? action.label : [];
    });
  const found = rows.map(([status]) => [
    status,
    due(status, ANN).join(', '),
    due(status, BEN).join(', '),
    workspaceDecision(assignment(status), ANN),
    workspaceDecision(assignment(status), BEN),
    columnOf(assignment(status)),
  ]);
  expect(found).toEqual(rows);
  expect(cardActions(assignment('offered'), { pubkey: BEN, agent: true }, people, () => '')).toEqual([]);
});

test('a card says first what is asked, and nothing twice', () => {
  expect(cardWords(assignment('blocked'), ANN, nameOf)).toEqual({
    person: BEN,
    who: 'Ben asks',
    heading: 'How deep?',
    lines: ['Sow the beans', 'One row'],
  });
  expect(cardWords(assignment('review'), ANN, nameOf).lines).toEqual(['Sown', 'A photo']);
  expect(cardWords(assignment('offered', { progress: '' }), BEN, nameOf)).toMatchObject({
    person: ANN,
    who: 'Ann asks you',
    lines: [],
  });
});
