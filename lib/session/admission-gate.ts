import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';

/**
 * Everything that this device sends to the room passes this gate. Until it is known that the room's key is still in use, events
 * wait here, because a member who was removed meanwhile could read them.
 */
export type AdmissionGate = {
  publish(event: NostrEvent): Promise<unknown>;
  /** The key is still in use. */
  open(): void;
  /** It is no longer known whether the key is still in use. */
  wait(): void;
  /** Rejects the waiting events, which were made for a key that the room has left. */
  drop(refusal: Error): void;
  /** Rejects the waiting events, and all later ones until the gate opens. */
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
      // once open, an event is sent within the same call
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
