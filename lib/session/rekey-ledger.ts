import type { NostrEvent } from '../nostr/event.ts';
import { type HeldEpoch, precedes } from './epoch-state.ts';

/** A rekey, and the epoch that it opens. */
export type SeenRekey = { readonly epoch: number; readonly event: NostrEvent };

/** Two different rekeys for one epoch, by their ids. */
export type EpochConflict = { readonly epoch: number; readonly kept: string; readonly other: string };

/** The rekeys of a room that this device has seen, and what is still to be done about them. */
export type RekeyLedger = {
  /** Gives false for a rekey that was here before. */
  add(rekey: SeenRekey): boolean;
  /** Those that were not opened yet, the lowest epoch first, and of one epoch the one that counts. */
  sealed(): readonly SeenRekey[];
  /** It was opened. `isMissed`: it had no secret for this device, which has to ask for it. */
  open(rekey: SeenRekey, isMissed: boolean): void;
  /** New keys have come in, and may tell more about all of them. */
  seal(): void;
  /** The rekeys that lead on from where the device is, and that it cannot follow by itself. */
  ahead(current: HeldEpoch): readonly SeenRekey[];
};

const MOST_EPOCHS = 64;

export function createRekeyLedger(onConflict: (conflict: EpochConflict) => void): RekeyLedger {
  const seen = new Map<string, SeenRekey & { state: 'sealed' | 'missed' | 'open' }>();

  const inOrder = (rekeys: readonly SeenRekey[]) =>
    rekeys.toSorted((a, b) => a.epoch - b.epoch || (precedes(a.event, b.event) ? -1 : 1));

  return {
    add({ epoch, event }) {
      if (seen.has(event.id)) return false;
      const rival = [...seen.values()].find((rekey) => rekey.epoch === epoch);
      seen.set(event.id, { epoch, event, state: 'sealed' });
      if (rival) onConflict({ epoch, kept: rival.event.id, other: event.id });
      const oldest = Math.max(...Array.from(seen.values(), (rekey) => rekey.epoch)) - MOST_EPOCHS;
      for (const rekey of seen.values()) if (rekey.epoch <= oldest) seen.delete(rekey.event.id);
      return true;
    },
    sealed: () => inOrder([...seen.values()].filter(({ state }) => state === 'sealed')),
    open({ event }, isMissed) {
      const rekey = seen.get(event.id);
      if (rekey) rekey.state = isMissed ? 'missed' : 'open';
    },
    seal() {
      for (const rekey of seen.values()) rekey.state = 'sealed';
    },
    ahead: ({ epoch, rekey }) =>
      inOrder(
        [...seen.values()].filter((each) => {
          if (each.epoch !== epoch) return each.epoch > epoch && each.state !== 'open';
          return each.state === 'missed' && precedes(each.event, rekey);
        }),
      ),
  };
}
