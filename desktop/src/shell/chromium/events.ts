import type { Off } from '../shell.ts';

/** The listeners of one object, by event. */
export function createEvents<Event extends string>() {
  const listeners = new Map<Event, Set<() => void>>();
  return {
    on(event: Event, listener: () => void): Off {
      const own = () => listener(); // so that the same function can listen twice
      listeners.set(event, (listeners.get(event) ?? new Set()).add(own));
      return () => void listeners.get(event)?.delete(own);
    },
    emit(event: Event): void {
      for (const listener of [...(listeners.get(event) ?? [])]) listener();
    },
  };
}
