import { logFailure } from '../../log-failure.ts';
import type { Off } from '../shell.ts';
import { connectSystemBus } from './bus.ts';
import { inhibit } from './inhibit.ts';

export type SleepNeeds = {
  /** Called before the computer sleeps, which waits for it as long as the system allows. */
  sleep(): Promise<unknown>;
  wake(): void;
};

const LOGIND = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
};

/** Tells when the computer falls asleep and wakes; never without a system bus. */
export function watchSleep({ sleep, wake }: SleepNeeds, connect = connectSystemBus, hold = inhibit): Off {
  const delay = () => hold('delay', 'Finishes its work first');
  let letGo: Off = () => {};
  let watching = true;

  const changed = async (asleep: unknown) => {
    if (!watching) return;
    if (asleep === true) {
      const letGoOfThis = letGo;
      await sleep().catch((error) => logFailure('Before sleep', error));
      letGoOfThis();
    } else {
      letGo = delay();
      wake();
    }
  };

  const start = async () => {
    const bus = await connect();
    await bus?.listen(LOGIND, 'PrepareForSleep', changed);
    if (bus && watching) letGo = delay();
    return bus;
  };
  const started = start();
  started.catch((error) => logFailure('Sleep and wake go unnoticed', error));

  return () => {
    watching = false;
    letGo();
    started.then(
      (bus) => bus?.close(),
      () => {},
    );
  };
}
