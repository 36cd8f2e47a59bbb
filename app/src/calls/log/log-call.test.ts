/*
 * Checks the call log in two ways: through a whole call driven by a fake clock, and through the
 * event log alone. The first test changes one shared object between two stretches of time and
 * compares the single text written at close. The second covers what is blanked, shortened or
 * dropped.
 */
import { expect, test } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createCallEventLog } from './event-log.ts';
import { type LogCallNeeds, logCall } from './log-call.ts';

const BEN = 'b1'.repeat(32);

test('the end of a call tells how it went: who sent what, which way was taken, and what came in', async () => {
  const clock = createFakeClock();
  const life = createLife();
  const changes = createListeners();
  const written: string[] = [];
  // The fakes read this object at the time they are asked, so changing it later changes the call
  // under way.
  const now = { roles: ['mic'], route: 'connecting', packets: 5 };
  const session = {
    device: 'a'.repeat(64),
    participants: () => [
      { call: { devices: [{ device: BEN }] }, tracks: now.roles.map((role) => ({ role, device: BEN })) },
    ],
  };
  const connection = {
    connectionState: 'connected',
    signalingState: 'stable',
    getStats: async () =>
      new Map([['x', { type: 'inbound-rtp', kind: 'audio', mid: '0', packetsReceived: now.packets }]]),
  };
  logCall(life, {
    session,
    own: { mesh: { stateOf: () => now.route } },
    connections: { connectionTo: () => connection },
    clock,
    onChange: changes.add,
    write: (text: string) => void written.push(text),
  } as unknown as LogCallNeeds);
  // Connections are read every 10 seconds: this pass takes the first sample and the next one the
  // second. Both find 5 packets, hence 'stalled'.
  await clock.pass(10_000);
  Object.assign(now, { roles: ['camera'], route: 'connected' });
  changes.tell();
  await clock.pass(10_000);
  await life.close();
  expect(written.join().split('\n')).toEqual([
    'How the call went:',
    '+0.0s advert-change b1b1b1b1 +mic',
    '+0.0s route-change b1b1b1b1 connecting',
    '+10.0s advert-change b1b1b1b1 +camera,-mic',
    '+10.0s route-change b1b1b1b1 connected',
    'b1b1b1b1 route=connected conn=connected sig=stable inbound[audio:stalled]',
  ]);
});

test('a log holds no key and no address, and does not grow for ever', async () => {
  const clock = createFakeClock();
  const log = createCallEventLog(clock);
  // 'nobody' is not hexadecimal and the detail holds a long hexadecimal run, so only the kind
  // remains.
  log.record('failed', 'nobody', `key ${BEN}`);
  log.record('failed', BEN, 'a=candidate:1 1 udp 1 10.0.0.2');
  log.record('failed', '', 'x'.repeat(90));
  expect(log.format()).toEqual(['+0.0s failed', '+0.0s failed b1b1b1b1', `+0.0s failed ${'x'.repeat(80)}...`]);
  // One millisecond past the ten minutes kept, so the next record drops the three entries above.
  await clock.pass(600_001);
  for (let count = 0; count < 500; count++) log.record(`event ${count}`);
  expect([log.format().length, log.format()[0]]).toEqual([400, '+600.0s event 100']);
});
