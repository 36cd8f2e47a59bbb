import { once } from 'node:events';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { onTestFinished } from 'vitest';
import { startMessageBus } from './message-bus.ts';

const INTERFACE = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';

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
  const tell = (member: string, signature: string, body: unknown[]) =>
    desktop.send(Message.newSignal(PATH, INTERFACE, member, signature, body));
  desktop.addMethodHandler((message) => {
    const answers: Readonly<Record<string, () => Message>> = {
      GetCapabilities: () => Message.newMethodReturn(message, 'as', [['actions', 'body', 'body-markup']]),
      Notify() {
        shown.push(message.body.slice(3, 5));
        return Message.newMethodReturn(message, 'u', [shown.length]);
      },
      CloseNotification() {
        tell('NotificationClosed', 'uu', [message.body[0], 3]);
        return Message.newMethodReturn(message, '', []);
      },
    };
    const answer = answers[message.member ?? ''];
    if (answer) desktop.send(answer());
    return answer !== undefined;
  });
  await desktop.requestName(INTERFACE);
  /** The person presses a notice. */
  const press = (number: number) => tell('ActionInvoked', 'us', [number, 'default']);
  /** The desktop shows notices no more. */
  const stop = () => desktop.releaseName(INTERFACE);
  return { address: daemon.address, shown, press, stop };
}
