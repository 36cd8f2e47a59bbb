import { createListeners, type Listeners } from '../../../../lib/flow/listeners.ts';
import type { Off } from '../shell.ts';

/** The listeners of one object, by event. */
export function createEvents<Event extends string>() {
  const byEvent = new Map<Event, Listeners>();
  return {
    on(event: Event, listener: () => void): Off {
      const listeners = byEvent.get(event) ?? createListeners('shell');
      byEvent.set(event, listeners);
      return listeners.add(listener);
    },
    emit: (event: Event): void => byEvent.get(event)?.tell(),
  };
}
