import { expect, test } from 'vitest';
import type { AssignmentsView, UnsentStep } from '../../../lib/assignments/settle-send.ts';
import { isAssignmentOperation } from '../../../lib/assignments/step.ts';
import type { Assignment, AssignmentStatus } from '../../../lib/assignments/transitions.ts';
import { cardActions } from './card-actions.ts';
import { cardWords } from './card-words.ts';
import { columnOf, workspaceDecision } from './everywhere/decisions.ts';
import { dropNote, takeGivenUpNotes } from './given-up-notes.ts';
import { noteKey, type RoomDrafts } from './kept-drafts.ts';
import { criteriaForPeople, criteriaLeft, EMPTY_DRAFT, offerMessage, offerTo, toOperation } from './offers.ts';
import { AT_FIRST, panelModel } from './panel-model.ts';
import { roomLines } from './room-lines.ts';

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

test('a task about a message tells agents where to find it, and shows people only the criteria', () => {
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

test('a shared task carries the chosen action and its inputs while the agent offers that', () => {
  expect(offerTo(ROBIN, 'gone', people)).toBeNull();
  const draft = { ...EMPTY_DRAFT, ...offerTo(ROBIN, 'summary', people), objective: 'Write', criteria: 'One page' };
  const inputs = { reader: 'Clara', other: 'x' };
  expect(toOperation({ ...draft, inputs }, people)).toMatchObject({ action: 'summary', inputs: { reader: 'Clara' } });
  expect(toOperation({ ...draft, owner: BEN }, people).action).toBeUndefined();
});

test('creator and owner each see the actions and decisions that wait for them', () => {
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

test('a card begins with the question, says what counts as done, and repeats nothing', () => {
  const acceptance = 'Acceptance: Two rows';
  expect(cardWords(assignment('blocked'), ANN, nameOf)).toEqual({
    person: BEN,
    who: 'Ben asks',
    heading: 'How deep?',
    lines: ['Sow the beans', acceptance, 'One row'],
  });
  expect(cardWords(assignment('review'), ANN, nameOf).lines).toEqual([acceptance, 'Sown', 'A photo']);
  expect(cardWords(assignment('offered', { progress: '' }), BEN, nameOf)).toMatchObject({
    person: ANN,
    who: 'Ann asks you',
    lines: [acceptance],
  });
});

const nothingUnsent: AssignmentsView = { isReady: true, assignments: [], incomplete: [], unsent: [], error: null };
const unsentStepOf = (id: string) => ({ step: { assignment: id } }) as UnsentStep;

const draftsWith = (notes: RoomDrafts['notes'] = new Map()): RoomDrafts => ({
  task: EMPTY_DRAFT,
  notes,
  givenUp: new Map(),
});

function panelOf(log: Partial<AssignmentsView>, more: Partial<Parameters<typeof panelModel>[0]> = {}) {
  const drafts = draftsWith();
  const sources = { state: AT_FIRST, log: { ...nothingUnsent, ...log }, drafts, people, me: ANN, isQuiet: false };
  return panelModel({ ...sources, newId: () => 'executor-0000000002', ...more });
}

test('the list begins with the tasks that wait for the person, and can show them alone', () => {
  const assignments = [assignment('running', { id: '1' }), assignment('review', { id: '2' })];
  const ids = (isOnlyDue: boolean) =>
    panelOf({ assignments }, { state: { ...AT_FIRST, isOnlyDue } }).list?.cards.map((card) => card.assignment.id);
  expect([ids(false), ids(true)]).toEqual([['2', '1'], ['2']]);
});

test('a task cannot be acted on while a step of it is missing or unsent, and the others can', () => {
  const assignments = ['1', '2', '3'].map((id) => assignment('review', { id }));
  const notes = new Map([
    [noteKey('3', 'Send answer'), 'Two fingers'],
    [noteKey('3', 'Request changes'), 'One row more'],
  ]);
  const log = { assignments, incomplete: ['1'], unsent: [unsentStepOf('2')] };
  const { list } = panelOf(log, { drafts: draftsWith(notes) });
  expect(list?.cards.map(({ isBusy, leftNotes }) => [isBusy, leftNotes])).toEqual([
    [true, []],
    [true, []],
    [false, ['Send answer']],
  ]);
});

test.each<[string, Partial<AssignmentsView>, string, boolean, string, boolean]>([
  ['the answer to a press comes first', { error: 'Full disk' }, 'Saved', false, 'Saved', false],
  [
    'a failure of the log stands before what waits',
    { error: 'Full disk', unsent: [unsentStepOf('1')] },
    '',
    false,
    'Full disk',
    true,
  ],
  ['what waits can be sent again', { unsent: [unsentStepOf('1')] }, '', false, 'An update is awaiting delivery', true],
  ['a quiet room sends it by itself', { unsent: [unsentStepOf('1')] }, '', true, 'Saved on this device', false],
  ['the history is still read', { isReady: false }, '', false, 'Loading', false],
])('status line: %s', (_, log, said, isQuiet, begins, canRetry) => {
  const model = panelOf(log, { state: { ...AT_FIRST, said }, isQuiet });
  expect([model.status.startsWith(begins), model.canRetry]).toEqual([true, canRetry]);
});

test('words of a step that never reached the room stay with their task until the person has dealt with them', () => {
  const evidence = 'Both rows are sown';
  const operation = {
    op: 'result',
    executor: 'executor-0000000001',
    summary: 'Work ready for review',
    evidence,
  } as const;
  const stepFor = (id: string) => ({ event: { id }, step: { assignment: id, operation } }) as UnsentStep;
  const steps = new Map(['1', '2', '3'].map((id) => [id, stepFor(id)]));
  const log = { givenUp: () => [...steps.values()], letGo: async (id: string) => void steps.delete(id) };
  const key = (id: string) => noteKey(id, 'Submit for review');
  const drafts = draftsWith(new Map([[key('2'), 'One row']]));
  takeGivenUpNotes(log, drafts);
  expect([...drafts.notes]).toEqual([
    [key('2'), 'One row'],
    [key('1'), evidence],
    [key('3'), evidence],
  ]);
  const assignments = [assignment('stopping', { id: '1' }), assignment('running', { id: '3' })];
  const { list } = panelOf({ assignments }, { drafts, me: BEN });
  expect(list?.cards.map(({ leftNotes, problem }) => [leftNotes, problem])).toEqual([
    [['Submit for review'], null],
    [[], 'This assignment changed before your update reached the room. Your words are kept here.'],
  ]);

  // the room had one of them after all, and the person is done with the other two
  steps.delete('3');
  dropNote(log, drafts, key('1'));
  dropNote(log, drafts, key('2'));
  takeGivenUpNotes(log, drafts);
  expect([...drafts.notes]).toEqual([[key('2'), evidence]]);
  dropNote(log, drafts, key('2'));
  expect([steps.size, drafts.notes.size, drafts.givenUp.size]).toEqual([0, 0, 0]);
});

test.each<[string, Partial<AssignmentsView>, boolean, readonly string[]]>([
  ['nothing', { assignments: [assignment('running')] }, false, []],
  ['a decision that waits for the person', { assignments: [assignment('review')] }, false, ['due']],
  ['an update that no relay takes', { unsent: [{ ...unsentStepOf('1'), hasFailed: true }] }, false, ['unsent']],
  ['an update that is on its way', { unsent: [unsentStepOf('1')] }, false, []],
  [
    'an offer from a window that was closed',
    { unsent: [{ ...unsentStepOf('1'), review: 'again' }] },
    false,
    ['offers'],
  ],
  ['words that never reached the room', {}, true, ['words']],
])('above the conversation stands %s', (_, view, hasWords, about) => {
  expect(roomLines({ ...nothingUnsent, ...view }, ANN, hasWords).map((line) => line.about)).toEqual(about);
});
