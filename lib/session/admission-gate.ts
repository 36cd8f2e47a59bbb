import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';

/**
 * Everything that this device says in the room passes here. What it says before it knows that the room's key still holds
 * waits: somebody who was removed in the meantime could read it.
 */
export type AdmissionGate = {
  publish(event: NostrEvent): Promise<unknown>;
  /** The key holds. */
  open(): void;
  /** Nobody knows any more. */
  wait(): void;
  /** Refuses what waits: it was made for a key that the room has left. */
  drop(refusal: Error): void;
  /** Refuses that, and all that follows until it opens. */
  close(refusal: Error): void;
};

type Waiting = { readonly send: () => void; readonly refuse: (refusal: Error) => void };

export function createAdmissionGate(
  transport: Pick<Transport, 'publish' | 'hold'>,
  refusal: Error | null = null,
): AdmissionGate {
  let isOpen = false;
  const waiting: Waiting[] = [];
  const drop = (why: Error) => {
    for (const { refuse } of waiting.splice(0)) refuse(why);
  };

  return {
    publish(event) {
      if (refusal) return Promise.reject(refusal);
      // once open, an event leaves in the same turn
      if (isOpen) return transport.publish(event);
      return new Promise((resolve, refuse) => {
        waiting.push({ send: () => transport.publish(event).then(resolve, refuse), refuse });
      });
    },
    open() {
      isOpen = true;
      refusal = null;
      transport.hold?.(false);
      for (const { send } of waiting.splice(0)) send();
    },
    wait() {
      isOpen = false;
      refusal = null;
      transport.hold?.(true);
    },
    drop,
    close(why) {
      isOpen = false;
      refusal = why;
      transport.hold?.(true);
      drop(why);
    },
  };
}
