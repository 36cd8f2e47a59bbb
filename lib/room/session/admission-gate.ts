import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';

/**
 * Everything that this device says in the room passes here. What it says before it knows that the room's key still holds
 * waits: somebody who was removed in the meantime could read it.
 */
export type AdmissionGate = {
  publish(event: NostrEvent): Promise<unknown>;
  /** The key holds. */
  open(): void;
  /** For good. Refuses what waits, and all that follows, with this error. */
  shut(refusal: Error): void;
};

export function createAdmissionGate(transport: Pick<Transport, 'publish'>): AdmissionGate {
  let isOpen = false;
  let refusal: Error | null = null;
  let decide = () => {};
  const decided = new Promise<void>((resolve) => {
    decide = resolve;
  });

  const gate: AdmissionGate = {
    publish(event) {
      if (refusal) return Promise.reject(refusal);
      // once open, an event leaves in the same turn
      return isOpen ? transport.publish(event) : decided.then(() => gate.publish(event));
    },
    open() {
      isOpen = true;
      decide();
    },
    shut(error) {
      refusal ??= error;
      decide();
    },
  };
  return gate;
}
