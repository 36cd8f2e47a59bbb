import { Message, sessionBus } from '@jellybrick/dbus-next';
import { afterEach, expect, test, vi } from 'vitest';
import { startMessageBus } from '../../../../testing/message-bus.ts';
import { createLauncherBadge } from './launcher-badge.ts';

afterEach(() => vi.unstubAllEnvs());

test('docks hear each number in order, and 0 lets go of the bus', async () => {
  const daemon = await startMessageBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', daemon.address);
  const dock = sessionBus({ busAddress: daemon.address });
  const heard: unknown[] = [];
  dock.on('message', ({ member, body }) => {
    if (member === 'Update') heard.push([body[0], (body[1] as { count: { value: bigint } }).count.value]);
    if (member === 'NameOwnerChanged' && body[2] === '') heard.push('gone');
  });
  const [destination, path] = ['org.freedesktop.DBus', '/org/freedesktop/DBus'];
  for (const rule of ["interface='com.canonical.Unity.LauncherEntry'", "member='NameOwnerChanged'"]) {
    const request = { destination, path, interface: destination, member: 'AddMatch', signature: 's', body: [rule] };
    await dock.call(new Message(request));
  }

  const show = createLauncherBadge();
  show(0);
  show(7);
  show(12);
  show(0);
  const entry = 'application://invalid.quendle.quendle.desktop';
  await expect.poll(() => heard).toEqual([[entry, 7n], [entry, 12n], [entry, 0n], 'gone']);
  dock.disconnect();
  await daemon.close();
});
