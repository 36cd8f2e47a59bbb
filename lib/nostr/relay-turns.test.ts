import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { RelayTurns, type Urgency } from './relay-turns.ts';

const SECOND = 1_000;

function setUp() {
  const clock = createFakeClock();
  const turns = new RelayTurns(clock);
  const asked: string[] = [];
  const take = (name: string, urgency: () => Urgency = () => 'shown') => {
    const question = { urgency, ask: () => void asked.push(name) };
    turns.take(question);
    return question;
  };
  /** The requests that were sent since the last call. */
  const latest = () => asked.splice(0);
  turns.pauseUntil(clock.nowMs() + 5 * SECOND);
  return { clock, turns, take, latest };
}

test('after a pause one request is sent, then two, then four, and the other rooms follow one a second', async () => {
  const { clock, turns, take, latest } = setUp();
  const others = ['x', 'y', 'z'].map((name) => take(name, () => 'room'));
  const own = ['1', '2', '3', '4', '5', '6', '7'].map((name) => take(name));
  await clock.pass(5 * SECOND - 1);
  expect(latest()).toEqual([]);
  await clock.pass(1);
  expect(latest()).toEqual(['1']);
  const answer = (...questions: readonly (typeof own)[0][]) => {
    for (const question of questions) turns.end(question, true);
    return latest();
  };
  expect(answer(...own.slice(0, 1))).toEqual(['2', '3']);
  expect(answer(...own.slice(1, 3))).toEqual(['4', '5', '6', '7']);
  expect(answer(...own.slice(3))).toEqual(['x']);
  expect(answer(...others.slice(0, 1))).toEqual([]);
  await clock.pass(SECOND);
  expect(latest()).toEqual(['y']);
});

test('requests for which a person waits come first, and those of a room as soon as it is on screen', async () => {
  const { clock, turns, take, latest } = setUp();
  let shown = 'a';
  for (const room of ['a', 'b']) take(room, () => (room === shown ? 'shown' : 'room'));
  take('past', () => 'past');
  take('keys', () => 'keys');
  const awaited = take('awaited', () => 'awaited');
  shown = 'b';
  await clock.pass(5 * SECOND);
  turns.end(awaited, true);
  expect(latest()).toEqual(['awaited', 'b', 'keys']);
  await clock.pass(7 * SECOND);
  expect(latest()).toEqual(['a', 'past']);
});

test('the end of a request always lets the next one go, and a cancelled request is never sent', async () => {
  const { clock, turns, take, latest } = setUp();
  const [one, two] = [take('1'), take('2'), take('3'), take('4')];
  turns.end(two, false);
  await clock.pass(5 * SECOND);
  turns.end(one, false);
  expect(latest()).toEqual(['1', '3']);
  await clock.pass(5 * SECOND); // the relay stays silent
  expect(latest()).toEqual(['4']);
});

test('a further refusal starts the next pause before the other requests were sent', async () => {
  const { clock, turns, take, latest } = setUp();
  const names = ['1', '2', '3'];
  for (const name of names) take(name);
  await clock.pass(5 * SECOND);
  expect(latest()).toEqual(['1']);
  turns.pauseUntil(clock.nowMs() + 10 * SECOND);
  await clock.pass(10 * SECOND - 1);
  expect(latest()).toEqual([]);
  await clock.pass(1);
  expect(latest()).toEqual(['2']);
});

test('messages that waited are sent before all requests, for two seconds at most', async () => {
  const { clock, turns, take, latest } = setUp();
  turns.awaitMessage('hello');
  take('1');
  await clock.pass(6 * SECOND);
  expect(latest()).toEqual([]);
  turns.messageAnswered('hello');
  expect(latest()).toEqual(['1']);

  turns.pauseUntil(clock.nowMs() + SECOND);
  turns.awaitMessage('taken back');
  take('2');
  await clock.pass(3 * SECOND - 1);
  expect(latest()).toEqual([]);
  await clock.pass(1);
  expect(latest()).toEqual(['2']);
});
