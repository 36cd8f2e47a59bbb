import { Message, sessionBus } from '@jellybrick/dbus-next';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startMessageBus } from '../../../../testing/message-bus.ts';
import { watchSleep } from './sleep.ts';

let daemon: Awaited<ReturnType<typeof startMessageBus>>;
beforeEach(async () => {
  daemon = await startMessageBus();
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', daemon.address);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await daemon.close();
});

const announceSleep = (asleep: boolean) =>
  Message.newSignal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', 'PrepareForSleep', 'b', [asleep]);

test('sleep waits until the program is ready for it, and is held up again after waking', async () => {
  const events: string[] = [];
  let ready = () => {};
  const hold = () => {
    events.push('hold');
    return () => events.push('let go');
  };
  const sleep = () => {
    events.push('sleep');
    return new Promise<void>((resolve) => {
      ready = resolve;
    });
  };
  const system = sessionBus({ busAddress: daemon.address });
  const stranger = sessionBus({ busAddress: daemon.address });
  await system.requestName('org.freedesktop.login1');
  const off = watchSleep({ sleep, wake: () => events.push('wake') }, undefined, hold);
  const happened = (...expected: string[]) => expect.poll(() => events).toEqual(expected);
  await happened('hold');

  system.send(announceSleep(true));
  await happened('hold', 'sleep');
  ready();
  await happened('hold', 'sleep', 'let go');
  stranger.send(announceSleep(true));
  await stranger.requestName('example.stranger'); // by now the bus has passed the signal on
  system.send(announceSleep(false));
  await happened('hold', 'sleep', 'let go', 'hold', 'wake');
  off();
  expect(events.pop()).toBe('let go');
  system.disconnect();
  stranger.disconnect();
});

test('without a system bus nothing is held up', async () => {
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', 'unix:path=/nowhere');
  const hold = vi.fn();
  const off = watchSleep({ sleep: async () => {}, wake: () => {} }, undefined, hold);
  await new Promise((resolve) => setTimeout(resolve, 200));
  off();
  expect(hold).not.toHaveBeenCalled();
});
