import { type NodePairing, readPairing } from '../../../lib/call-relay-node/call-access.ts';
import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The call-relay node that a person has paired, and how far their account knows of it. */

export const CALL_RELAY_PAIRING = 'quendle.wirrel-pairing.v1';
/** The name of an account's record. The account follows it. */
const SYNC = 'quendle.wirrel-sync.';
const LONGEST_PAIRING = 4096;
const LONGEST_SYNC = 40_000;
const UNREADABLE =
  'The Wirrel pairing can’t be read. Unpair it in Settings › Calls › Your Wirrel node, then pair again.';

/** Reads the pairing. That of another participant counts as none. Throws the sentence to show when the record is damaged. */
export function readWirrelPairing(store: PersonStore, participant: string): NodePairing | null {
  const text = unlessSealed(() => store.get(CALL_RELAY_PAIRING), '');
  if (text === null) return null;
  const value = text.length <= LONGEST_PAIRING ? parseJson(text) : null;
  const pairing = readPairing(value);
  if (!pairing || !isRecord(value)) throw new Error(UNREADABLE);
  return value.participant === participant ? pairing : null;
}

/** Reads the pairing. A damaged one counts as none here. */
export function findWirrelPairing(store: PersonStore, participant: string): NodePairing | null {
  try {
    return readWirrelPairing(store, participant);
  } catch {
    return null;
  }
}

export const saveWirrelPairing = (store: PersonStore, participant: string, pairing: NodePairing): void =>
  writeRecord(store, CALL_RELAY_PAIRING, { ...pairing, participant });

export const forgetWirrelPairing = (store: PersonStore): void => store.remove(CALL_RELAY_PAIRING);

/** The copy in the account, which its other devices read. */
export type PairingSyncState = {
  /** The latest event that relays hold, as far as this device has heard. */
  readonly latest: NostrEvent | null;
  /** The event that is signed, and on no relay so far. */
  readonly pending: NostrEvent | null;
  /** When the node was unpaired here, while no relay has heard of it. */
  readonly removalAt: Seconds | null;
};

const NOTHING: PairingSyncState = { latest: null, pending: null, removalAt: null };

export const pairingSyncState = (store: PersonStore, account: string): PairingSyncState =>
  readRecord(store, SYNC + account, readSyncState) ?? NOTHING;

function readSyncState(value: unknown): PairingSyncState | null {
  if (!isRecord(value) || JSON.stringify(value).length > LONGEST_SYNC) return null;
  const { latest, pending, removalAt } = value;
  return {
    latest: readEvent(latest),
    pending: readEvent(pending),
    removalAt: isWholeNumber(removalAt) ? removalAt : null,
  };
}

export const savePairingSyncState = (store: PersonStore, account: string, state: PairingSyncState): void =>
  writeRecord(store, SYNC + account, state);

/** The time for the next event, later than all before: relays keep the latest. `now` is in whole seconds. */
export const nextSyncTime = ({ latest, pending, removalAt }: PairingSyncState, now: Seconds): number =>
  Math.max(now, (latest?.created_at ?? 0) + 1, (pending?.created_at ?? 0) + 1, removalAt ?? 0);

/**
 * Notes that the node was unpaired. The account must hear of it, also when its signer is away now: its other devices would bring
 * the pairing back.
 */
export function noteUnpaired(store: PersonStore, account: string, now: number): void {
  const state = pairingSyncState(store, account);
  savePairingSyncState(store, account, { ...state, removalAt: nextSyncTime(state, now) });
}
