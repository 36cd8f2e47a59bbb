import { once } from 'node:events';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { onTestFinished } from 'vitest';
import { startMessageBus } from './message-bus.ts';

/** A session bus on which the person's desktop shows notices. */
export async function startNoticeService() {
  const daemon = await startMessageBus();
  const desktop = sessionBus({ busAddress: daemon.address });
  onTestFinished(async () => {
    desktop.disconnect();
    await daemon.close();
  });
  await once(desktop, 'connect');
  const shown: unknown[] = [];
  desktop.addMethodHandler((message) => {
    if (message.member !== 'Notify') return false;
    shown.push(message.body.slice(3, 5));
    desktop.send(Message.newMethodReturn(message, 'u', [1]));
    return true;
  });
  await desktop.requestName('org.freedesktop.Notifications');
  return { address: daemon.address, shown };
}
