import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { BlockList, SessionPerson } from '../../../lib/session/session-options.ts';
import type { KeptMap } from '../records/kept-map.ts';

/** The people from whom an account does not want to hear on this device. They are not told. */
export interface BlockedPeople {
  has(pubkey: string): boolean;
  /** The latest first. */
  readonly list: readonly BlockedPerson[];
  /** Rejects with the sentence to show. */
  block(pubkey: string): Promise<void>;
  unblock(pubkey: string): Promise<void>;
  onChange(listener: () => void): () => void;
}

/** A block, with its time in milliseconds. */
export type Block = { readonly blockedAt: number };
export type BlockedPerson = Block & { readonly pubkey: string };

/** The blocks as rooms use them, which wait until it is known who is blocked. They call the others as the person knows them. */
export type RoomBlocks = BlockList & Pick<SessionPerson, 'known'> & { readonly opened: Promise<void> };

const MOST = 2000;

export const readBlock = (value: unknown): Block | null =>
  isRecord(value) && isWholeNumber(value.blockedAt) ? { blockedAt: value.blockedAt } : null;

export function createBlockedPeople(account: string, kept: KeptMap<Block>, clock: Clock): BlockedPeople {
  return {
    has: (pubkey) => kept.all.has(pubkey),
    get list() {
      return Array.from(kept.all, ([pubkey, block]) => ({ pubkey, ...block })).sort(
        (a, b) => b.blockedAt - a.blockedAt,
      );
    },
    async block(pubkey) {
      if (!isHexKey(pubkey)) throw new Error('A participant key is 64 hex characters.');
      if (pubkey === account) throw new Error('You cannot block yourself.');
      if (!kept.all.has(pubkey) && kept.all.size >= MOST) {
        throw new Error('This device already holds as many blocks as it can. Unblock somebody first.');
      }
      await kept.set(pubkey, { blockedAt: clock.nowMs() });
    },
    unblock: (pubkey) => kept.set(pubkey, null),
    onChange: kept.onChange,
  };
}
