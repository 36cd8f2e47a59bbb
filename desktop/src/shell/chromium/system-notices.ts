import { logFailure } from '../../log-failure.ts';
import type { MainWindow, NoticeEvent, System } from '../shell.ts';
import { createEvents } from './events.ts';

type Notify = MainWindow['notify'];

/** Lets the system show the notices, and the engine where the system cannot. */
export function notifyBySystem(show: NonNullable<System['notify']>, byEngine: Notify): Notify {
  return (content) => {
    const { on, emit } = createEvents<NoticeEvent>();

    function showByEngine() {
      const notice = byEngine(content);
      for (const event of ['show', 'click', 'close', 'failed'] as const) notice.on(event, () => emit(event));
      return notice.close;
    }

    const shown = show(content, emit).then((takeBack) => takeBack ?? showByEngine());
    shown.catch((error: unknown) => {
      logFailure('Notice', error);
      emit('failed');
    });
    return { on, close: () => void shown.then((close) => close()).catch(() => {}) }; // it was never there
  };
}
