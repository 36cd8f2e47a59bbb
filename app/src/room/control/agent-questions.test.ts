import { expect, test, vi } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { answerLine, createAgentQuestions } from './agent-questions.ts';

const ASKED = { op: 'approval-request', id: 'q1', text: 'May I?', options: undefined, expiresAt: undefined } as const;

/** The room of Ada, who is an admin, and of Max, for whom Robin works. */
function createRoom(participant: string) {
  const clock = createFakeClock();
  const admins = ['ada'];
  const robin = { participant: 'robin', owner: { principal: 'max', strength: 'proof' } } as Participant;
  const people = createListeners<[readonly Participant[]]>();
  const onAnswer = vi.fn();
  const questions = createAgentQuestions({
    session: { participant, participants: () => [robin], onChange: people.add },
    keeper: { admins, onChange: () => () => {} },
    clock,
    onAnswer,
  });
  const { readers, waiting } = questions;
  return {
    clock,
    onAnswer,
    asks: (from = 'robin', change: { expiresAt?: number; id?: string } = {}) =>
      readers['approval-request']?.({ ...ASKED, ...change }, { participant: from, sentAt: nowSeconds(clock) }),
    answers: (by: string, verdict = 'approve', sentAt = nowSeconds(clock)) =>
      readers.approval?.({ op: 'approval', id: 'q1', verdict, note: undefined }, { participant: by, sentAt }),
    waiting: () => waiting().map(({ from }) => from),
  };
}

test('admins and the agent’s own person are asked, and the first of them to answer decides', () => {
  for (const [me, isAsked] of [
    ['ada', true],
    ['max', true],
    ['eve', false],
  ] as const) {
    const room = createRoom(me);
    room.asks();
    room.answers('eve');
    room.answers('ada', 'perhaps');
    expect(room.waiting(), me).toEqual(isAsked ? ['robin'] : []);
    room.answers('max', 'decline');
    room.answers('ada', 'approve');
    expect(room.waiting()).toEqual([]);
    expect(room.onAnswer.mock.calls.map(([by, verdict]) => [by, verdict])).toEqual([['max', 'decline']]);
  }
});

test('relays may bring the answer before its question', () => {
  const room = createRoom('ada');
  room.answers('max');
  room.asks();
  expect([room.waiting(), room.onAnswer.mock.calls.length]).toEqual([[], 1]);
});

test('a question ends at its time, and no agent gets an answer that was meant for another', async () => {
  const room = createRoom('ada');
  const now = nowSeconds(room.clock);
  room.asks('robin', { expiresAt: now + 60 });
  expect(room.waiting()).toEqual(['robin']);
  await room.clock.pass(61_000);
  room.answers('ada');
  expect([room.waiting(), room.onAnswer.mock.calls]).toEqual([[], []]);

  const next = createRoom('ada');
  next.asks();
  next.asks();
  expect(next.waiting()).toEqual(['robin']);
  next.asks('eve');
  expect(next.waiting()).toEqual([]);
  next.answers('ada');
  expect(next.onAnswer).not.toHaveBeenCalled();

  const flooded = createRoom('ada');
  for (let count = 0; count < 100; count++) flooded.asks('eve', { id: `q${count}`, expiresAt: 1e12 });
  expect(flooded.waiting()).toHaveLength(3);
  flooded.asks('robin', { id: 'q100' });
  expect(flooded.waiting()).toEqual(['eve', 'robin', 'eve']);
});

test('what was decided stands in a line', () => {
  const question = { id: 'q1', from: 'robin', text: 'x'.repeat(81), options: [], expiresAt: 0 };
  expect(answerLine('Ada', 'approve', 'Robin', { ...question, text: 'May I?' })).toBe(
    'Ada approved Robin’s request: May I?',
  );
  expect(answerLine('Ada', 'not yet', 'Robin', question)).toBe(
    `Ada answered “not yet” to Robin’s request: ${'x'.repeat(77)}…`,
  );
});
