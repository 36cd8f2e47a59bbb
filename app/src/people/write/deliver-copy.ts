import type { NostrEvent } from '../../../../lib/nostr/event.ts';

export type DeliveryNeeds = {
  /** Brings an event to each of the relays. Ends when all have answered or are given up. */
  publish(event: NostrEvent, relays: readonly string[], onAccepted: (url: string) => void): Promise<unknown>;
  /** More is known now. */
  onChange(): void;
};

/** One copy of a message, and the relays that have it. */
export interface CopyDelivery {
  readonly isAccepted: boolean;
  /** Those that did not take it. */
  readonly unconfirmed: readonly string[];
  /** Resolves with the first relay that takes it, or when none is left. The others are still tried. */
  bring(relays: readonly string[]): Promise<void>;
}

export function createCopyDelivery(event: NostrEvent, { publish, onChange }: DeliveryNeeds): CopyDelivery {
  const relayStates = new Map<string, 'asked' | 'has it' | 'failed'>();

  return {
    get isAccepted() {
      return [...relayStates.values()].includes('has it');
    },
    get unconfirmed() {
      return [...relayStates].flatMap(([url, state]) => (state === 'failed' ? [url] : []));
    },
    bring(relays) {
      const missing = relays.filter((url) => (relayStates.get(url) ?? 'failed') === 'failed');
      for (const url of missing) relayStates.set(url, 'asked');
      return new Promise((resolve) => {
        const accepted = (url: string) => {
          relayStates.set(url, 'has it');
          onChange();
          resolve();
        };
        const over = () => {
          for (const url of missing) if (relayStates.get(url) === 'asked') relayStates.set(url, 'failed');
          onChange();
          resolve();
        };
        publish(event, missing, accepted).then(over, over);
      });
    },
  };
}
