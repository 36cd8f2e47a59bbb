import { expect, test } from 'vitest';
import type { ProtocolGuard } from '../../room/timers/protocol-timers.ts';
import { createWorld, openSession } from '../session-fixture.ts';
import { assertBoundedPlainData } from './bounded-plain-data.ts';

/** A host that allows every step until it is suspended. */
function createHost() {
  const steps: string[] = [];
  const listeners = new Set<(suspended: boolean) => void>();
  let isStopped = false;
  const protocol: ProtocolGuard = {
    check(step) {
      if (isStopped) throw new Error('not now');
      steps.push(step);
    },
    task: (_name, run) => run(protocol),
    onSuspend(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  const stop = (suspended: boolean) => {
    isStopped = suspended;
    for (const listener of listeners) listener(suspended);
  };
  return { protocol, steps, stop, listeners };
}

test('the host of a session is asked before each step, and can suspend it for any time', async () => {
  const world = createWorld();
  const { protocol, steps, stop, listeners } = createHost();
  const [ann, ben] = [openSession(world, 'Ann', { protocol }), openSession(world, 'Ben')];
  const joined = Promise.all([ann.join(), ben.join()]);
  await world.clock.pass(3000);
  await joined;
  await ann.chat.send('hello');
  expect(steps.slice(0, 3)).toEqual(['session-construction', 'session-join', 'credential-mint']);
  const later = ['chat-construction', 'roster-publication', 'roster-ingress', 'timer-reply', 'publication'];
  expect(steps).toEqual(expect.arrayContaining(later));

  stop(true);
  const said = world.relay.events.filter(({ pubkey }) => pubkey === ann.device).length;
  await expect(ann.chat.send('nobody hears this')).rejects.toThrow('not now');
  await world.clock.pass(60_000);
  expect(world.relay.events.filter(({ pubkey }) => pubkey === ann.device)).toHaveLength(said);
  expect(ben.participants()).toHaveLength(2);

  stop(false);
  await world.clock.pass(20_000);
  await ann.chat.send('back again');
  await world.clock.pass(1000);
  expect(ben.texts()).toEqual(['Ann: hello', 'Ann: back again']);
  const leaving = ann.leave();
  await world.clock.pass(3000);
  await leaving;
  expect(listeners.size).toBe(0);
});

test('data from callers is copied at once, and only plain data is accepted', async () => {
  const world = createWorld();
  const ann = openSession(world, 'Ann', { protocol: createHost().protocol });
  const joined = ann.join();
  await world.clock.pass(3000);
  await joined;
  const call = { id: 'a'.repeat(32), since: 1 };
  ann.calls.setCall(call);
  call.since = 2;
  expect(ann.calls.current?.since).toBe(1);

  const whole = { list: [1, 'two', null, { three: true }], none: undefined };
  expect(assertBoundedPlainData(whole)).toEqual(whole);
  const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);
  expect(assertBoundedPlainData(nested(16))).toEqual(nested(16));
  const refused = [
    {
      get now() {
        return 1;
      },
    },
    new Date(0),
    new Uint8Array(1),
    () => 1,
    1n,
    Number.NaN,
    new Array(2),
    JSON.parse('{"__proto__": 1}'),
    Object.create(null),
    nested(17),
    Array.from({ length: 16_384 }, () => 1),
    'a'.repeat(1_048_577),
  ];
  for (const value of refused) {
    expect(() => assertBoundedPlainData(value)).toThrow('protocol input must be bounded plain data');
  }
});
