import { expect, test } from 'vitest';
import type { CheckState } from '../delivery/delivery-checks.ts';
import type { Delivery } from '../delivery/delivery-receipts.ts';
import { deliveryMarks } from './delivery-marks.ts';
import { ANN, MAX, said } from './log-fixture.ts';
import { messageRows } from './log-model.ts';
import { createOwnMessages } from './own-messages.ts';
import { labelPeople } from './person-label.ts';

const [JOE, BOT] = ['4d', '5e'].map((pair) => pair.repeat(32)) as [string, string];
const NOW = 1_767_225_600;
const MAX_HIMSELF = { participant: MAX, name: 'Max' };
const PEOPLE = {
  ann: { participant: ANN, name: 'Ann' },
  joe: { participant: JOE, name: 'Joe' },
  bot: { participant: BOT, name: 'Scribe', agent: true },
};
const got = (...participants: readonly string[]): readonly Delivery[] =>
  participants.map((participant, index) => ({ participant, agent: participant === BOT, at: NOW - 60 + index }));

type Case = {
  readonly here?: readonly (keyof typeof PEOPLE)[];
  readonly members?: readonly string[];
  readonly state?: CheckState;
  readonly delivered?: readonly Delivery[];
  readonly isQuiet?: boolean;
  /** How many seconds ago the newest was sent. */
  readonly age?: number;
};

/** What Max sees beside his messages. The last one was retracted. */
function marksOf({ here = ['ann'], members, state = 'sent', delivered = [], isQuiet = false, age = 100 }: Case) {
  const gone = said(MAX, 'retracted', NOW - 5);
  const messages = [said(MAX, 'first', NOW - 200), said(MAX, 'second', NOW - age), gone];
  const people = [MAX_HIMSELF, ...here.map((name) => PEOPLE[name])];
  const reader = { participant: MAX, people, label: labelPeople(people), nowMs: NOW * 1000 };
  const all = [...messages, said(MAX, 'x', NOW, { retracts: gone.id })];
  const rows = messageRows(all, reader);
  const known = { members: members ?? null, isQuiet, stateOf: () => state, delivered: () => delivered };
  const marks = deliveryMarks(rows, createOwnMessages(MAX, known).in(all), known, reader);
  return rows.map(({ key }) => marks.get(key) ?? null);
}

const TIME = expect.stringMatching(/\d\d:\d\d/);

test.each<[string, Case, { state: string; label?: string; line?: string | null; time?: unknown }]>([
  ['on its way', { state: 'checking' }, { state: 'checking', line: 'Sending…' }],
  ['sent to one', {}, { state: 'sent', line: 'Sent · no confirmation from Ann yet' }],
  ['sent to several', { here: ['ann', 'joe'] }, { state: 'sent', line: 'Sent · no confirmation yet' }],
  ['sent just now', { age: 9 }, { state: 'sent', line: 'Sent' }],
  ['sent in a quiet room', { isQuiet: true }, { state: 'sent', line: 'Sent' }],
  ['lost', { state: 'not-kept' }, { state: 'not-kept', line: null }],
  ['with the only other', { delivered: got(ANN) }, { state: 'delivered', label: 'Delivered to Ann', time: TIME }],
  [
    'with one of two',
    { here: ['ann', 'joe'], delivered: got(ANN) },
    { state: 'delivered', label: 'Delivered to 1', time: TIME },
  ],
  [
    'with an agent, but no person',
    { here: ['ann', 'bot'], delivered: got(BOT) },
    { state: 'sent', line: 'Sent · no confirmation yet' },
  ],
  [
    'with the agent of a room without people',
    { here: ['bot'], delivered: got(BOT) },
    { state: 'delivered', label: 'Delivered to Scribe', time: TIME },
  ],
  [
    'with two of three members',
    { here: ['ann', 'joe'], members: [MAX, ANN, JOE, BOT], delivered: got(ANN, JOE) },
    { state: 'delivered', label: 'Delivered to 2 of 3', time: TIME },
  ],
])('a message that is %s', (_, situation, { state, label, line = label, time = null }) => {
  const [first, newest, retracted] = marksOf(situation);
  expect(newest).toMatchObject({ state, line, time });
  expect(newest?.audience?.label).toBe(label);
  expect(first).toMatchObject({ state, line: null, time: null });
  expect(retracted).toBeNull();
});

test('the details name who has it, and of members also who has not', () => {
  const [, newest] = marksOf({ here: ['ann', 'joe'], members: [MAX, ANN, JOE], delivered: got(JOE, BOT) });
  expect(newest?.audience).toMatchObject({
    label: 'Delivered to 1 of 2',
    people: [{ name: 'Joe', at: NOW - 60 }],
    agents: [{ at: NOW - 59 }],
    waiting: ['Ann'],
  });
});
