import { isStunServer } from '../../config/endpoints.ts';
import { parseJson } from '../../parse-json.ts';
import type { KeyValueStore } from '../../storage/key-value-store.ts';

export const STUN_RECORD = 'quendle.call-stun.v1';

const MOST_ADDRESSES = 4;
const LONGEST_ADDRESS = 256;
const LONGEST_RECORD = 2048;
const NAME_OR_IPV6 = /^stun:(?:\[|[a-z\d](?:[a-z\d.-]*[a-z\d])?(?::\d+)?$)/i;

/** Reads the field for the person's own STUN servers. Throws the sentence that is shown. */
export function parseStunAddresses(text: string): readonly string[] {
  const addresses = [...new Set(text.split(',').flatMap((each) => each.trim() || []))];
  if (addresses.length > MOST_ADDRESSES) throw new Error('Enter up to 4 STUN addresses.');
  const areSound = addresses.every(
    (address) => address.length <= LONGEST_ADDRESS && NAME_OR_IPV6.test(address) && isStunServer(address),
  );
  if (!areSound) throw new Error('Use stun:host:3478, separated by commas. A relay goes under Relay server.');
  return addresses.map((address) => address.toLowerCase());
}

/** Empty when the person has named none. */
export function readStunOverride(store: Pick<KeyValueStore, 'get'>): readonly string[] {
  try {
    const text = store.get(STUN_RECORD);
    const kept = text !== null && text.length <= LONGEST_RECORD ? parseJson(text) : null;
    const areTexts = Array.isArray(kept) && kept.every((each) => typeof each === 'string');
    return areTexts ? parseStunAddresses(kept.join()) : [];
  } catch {
    return [];
  }
}

export function saveStunOverride(store: Pick<KeyValueStore, 'set' | 'remove'>, addresses: readonly string[]): void {
  if (addresses.length === 0) store.remove(STUN_RECORD);
  else store.set(STUN_RECORD, JSON.stringify(addresses));
}
