import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { ChecksAhead, type CheckWorker } from './checks-ahead.ts';
import { type NostrEvent, signEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';
import { createSlices } from './slices.ts';

const ann = new Uint8Array(32).fill(1);
const real = signEvent({ kind: 1, created_at: 1, tags: [], content: '' }, ann);
const forged = { ...real, content: 'forged' };

/** Events that arrive faster than the page checks them. Every tenth one is forged. */
function setUp(answer: (worker: CheckWorker, events: readonly NostrEvent[]) => void) {
  const clock = createFakeClock();
  const terminated: CheckWorker[] = [];
  const openWorker = () => {
    const worker: CheckWorker = {
      onmessage: null,
      onerror: null,
      postMessage: (events: readonly NostrEvent[]) => answer(worker, events),
      terminate: () => terminated.push(worker),
    };
    return worker;
  };
  const checks = new ChecksAhead({ clock, openWorker, mostWorkers: 2 });
  let now = 0;
  const inSlices = createSlices({ steadyMs: () => now });
  const right: number[] = [];
  const done = new Promise<void>((resolve) => {
    for (let index = 0; index < 400; index++) {
      const event = { ...(index % 10 === 0 ? forged : real) };
      inSlices(
        () => {
          now += 1;
          if (checks.check(event)) right.push(index);
          if (index === 399) resolve();
        },
        (waiting) => checks.add(event, waiting),
      );
    }
  });
  return { clock, terminated, right, done };
}

const expected = Array.from({ length: 400 }, (_, index) => index).filter((index) => index % 10 !== 0);
const reply = (worker: CheckWorker, data: readonly boolean[]) =>
  worker.onmessage?.call(worker as Worker, { data } as MessageEvent);

test('other threads check waiting events; the order stays the same, and forged events are found', async () => {
  let checked = 0;
  const { clock, terminated, right, done } = setUp((worker, events) => {
    checked += events.length;
    setImmediate(() => reply(worker, events.map(verifyEventUncached)));
  });
  await done;
  expect(right).toEqual(expected);
  expect(checked).toBeGreaterThan(0);
  expect(checked).toBeLessThan(400);
  await clock.pass(10_000);
  expect(terminated).toHaveLength(1);
});

test.each([
  ['fail', (worker: CheckWorker) => setImmediate(() => worker.onerror?.call(worker as Worker, {} as ErrorEvent))],
  ['end without a word', () => {}],
])('when other threads %s, the page checks by itself', async (_, answer) => {
  const { clock, right, done } = setUp(answer);
  await clock.pass(5_000);
  await done;
  expect(right).toEqual(expected);
});
