import { tagValue } from '../../nostr/event.ts';
import type { EpochKey } from '../../session/kit.ts';
import { boardScope } from '../encoding/scope.ts';
import { isSealedByMember } from '../wire/check-event.ts';
import type { KnownBoard } from './board-relays.ts';

export type KnownKeys = KnownBoard & {
  /** Needed before anything of an epoch is sent or asked for: without its key, all that relays give of it counts as junk. */
  learn(epoch: EpochKey): void;
};

const STREAMS = ['record', 'update', 'pointer'] as const;

/** Tells a board's events from those that strangers send under its tags. */
export function createKnownKeys(boardId: string): KnownKeys {
  const keys = new Map<string, Uint8Array>();
  const signers = new Set<string>();
  return {
    learn(epoch) {
      for (const stream of STREAMS) {
        const { id, key } = boardScope(epoch, boardId, stream);
        keys.set(id, key);
      }
    },
    isFromMember(event) {
      const key = keys.get(tagValue(event, 'd') ?? '');
      if (!key || !isSealedByMember(event, key)) return false;
      signers.add(event.pubkey);
      return true;
    },
    signers: () => signers,
  };
}
