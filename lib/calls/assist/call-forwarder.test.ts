/*
 * Checks that a forwarder limits how often pairs may begin, using a fake clock and stub classes
 * for the thread and the generated tracks. One device keeps asking for help and going out of
 * reach, and the answers are compared with the number of threads.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { CallSignal } from '../signals/call-signal.ts';
import { createCallForwarder } from './call-forwarder.ts';

const [ANN, BEN, CEM] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];

test('a member cannot make a device begin and stop helping all the time', async () => {
  let begun = 0;
  const Thread = class {
    addEventListener() {}
    postMessage() {}
    terminate() {}
    constructor() {
      begun++;
    }
  };
  vi.stubGlobal('Worker', Thread);
  vi.stubGlobal(
    'MediaStreamTrackGenerator',
    class {
      stop() {}
    },
  );
  const clock = createFakeClock();
  const near = new Set([ANN, BEN]);
  const answers: (boolean | undefined)[] = [];
  const forwarder = createCallForwarder(
    { device: CEM, clock, random: () => 0, allowRelays() {} },
    {
      isOffering: () => true,
      isWanted: () => true,
      isNear: (device) => near.has(device),
      transmit: (_to, { accept }: CallSignal) => void answers.push(accept),
      openConnection() {
        throw new Error('Nobody connects here.');
      },
      onChange() {},
    },
  );
  function comeAndGo(): boolean | undefined {
    near.add(ANN);
    forwarder.handleSignal(ANN, { type: 'assist', assist: BEN });
    // Read before follow runs, because ending the pair transmits a refusal to both devices, which
    // would then be the last answer.
    const answer = answers.at(-1);
    near.delete(ANN);
    forwarder.follow();
    return answer;
  }

  expect(Array.from({ length: 50 }, comeAndGo).filter(Boolean)).toHaveLength(6);
  expect(begun).toBe(6);
  // Refused attempts must not block helping for good: once time has passed, a pair may begin
  // again.
  await clock.pass(20_000);
  expect(comeAndGo()).toBe(true);
});
