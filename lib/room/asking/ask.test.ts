/*
 * Drives waits with a fake clock to check how they end: by an answer, the deadline, cancelling or
 * a question that cannot be made. It also checks that whatever a wait started is undone once, and
 * that overlapping sends share one attempt.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { ask, oneAtATime, type Wait } from './ask.ts';

const event = { id: 'an answer' } as NostrEvent;

function start(begin: (wait: Wait<string>) => void, signal = new AbortController().signal) {
  const clock = createFakeClock();
  const patience = {
    clock,
    timeoutMs: 10_000,
    tooLate: () => new Error('too late'),
    cancel: { signal, error: () => new Error('cancelled') },
  };
  const answer = ask(patience, begin);
  // Keeps a wait that fails before the test looks at it from counting as an unhandled rejection.
  // The returned promise still rejects.
  answer.catch(() => {});
  return { clock, answer };
}

test('an answer that comes during the subscription ends the wait, and nothing is sent', async () => {
  const [unsubscribe, publish] = [vi.fn(), vi.fn(async () => {})];
  const { answer, clock } = start((wait) => {
    // Both events arrive before `unsubscribe` is returned. The first ends the wait, the second is
    // dropped, and the function registered afterwards must still be called.
    const transport = {
      subscribe(_filters: unknown, onEvent: (event: NostrEvent) => void) {
        onEvent(event);
        onEvent({ ...event, id: 'another' });
        return unsubscribe;
      },
    };
    wait.subscribe(transport, [], ({ id }) => wait.answer(id));
    wait.send(publish, 1000);
  });
  expect(await answer).toBe('an answer');
  await clock.pass(20_000);
  expect(unsubscribe).toHaveBeenCalledOnce();
  expect(publish).not.toHaveBeenCalled();
});

test('asks again after failures until the deadline', async () => {
  const undone: string[] = [];
  const publish = vi.fn(() => Promise.reject(new Error('offline')));
  const { answer, clock } = start((wait) => {
    wait.onClose(() => undone.push('first'));
    wait.onClose(() => undone.push('second'));
    wait.send(publish, 3000);
  });
  await clock.pass(60_000);
  await expect(answer).rejects.toThrow('too late');
  // Attempts leave at 0, 3, 6 and 9 seconds. The next would be due at 12, after the deadline at
  // 10.
  expect(publish).toHaveBeenCalledTimes(4);
  expect(undone).toEqual(['second', 'first']);
});

test('ends at once when the caller cancels, or when no question can be made', async () => {
  const leaving = new AbortController();
  const begin = vi.fn();
  const first = start(begin, leaving.signal);
  leaving.abort();
  await expect(first.answer).rejects.toThrow('cancelled');
  await expect(start(begin, leaving.signal).answer).rejects.toThrow('cancelled');
  expect(begin).toHaveBeenCalledOnce();

  // A rejected promise only means trying again later, but a direct throw ends the wait with that
  // error.
  const impossible = start((wait) => {
    wait.send(() => {
      throw new Error('no key');
    }, 1000);
  });
  await expect(impossible.answer).rejects.toThrow('no key');
});

test('the next question is sent only when the one before has left', async () => {
  const arrived: (() => void)[] = [];
  const publish = vi.fn(() => new Promise<void>((resolve) => arrived.push(resolve)));
  const send = oneAtATime(publish);
  void send();
  const second = send();
  expect(publish).toHaveBeenCalledTimes(1);
  arrived[0]?.();
  // The second call got the promise already under way. Once it settles, the slot is free again, so
  // the third call publishes anew.
  await second;
  void send();
  expect(publish).toHaveBeenCalledTimes(2);
});
