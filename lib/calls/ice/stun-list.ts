import { isStunServer } from '../../config/endpoints.ts';
import { parseJson } from '../../parse-json.ts';
import type { KeyValueStore } from '../../storage/key-value-store.ts';

/** The person's own servers, which replace all others. */
export const STUN_RECORD = 'quendle.call-stun.v1';
/** The servers for the links of rooms that the person starts. */
export const NEW_ROOM_STUN_RECORD = 'quendle.new-room-stun.v1';
export type StunRecord = typeof STUN_RECORD | typeof NEW_ROOM_STUN_RECORD;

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

/** Empty when the person has entered none. */
export function readStunOverride(
  store: Pick<KeyValueStore, 'get'>,
  record: StunRecord = STUN_RECORD,
): readonly string[] {
  try {
    const text = store.get(record);
    const kept = text !== null && text.length <= LONGEST_RECORD ? parseJson(text) : null;
    const areTexts = Array.isArray(kept) && kept.every((each) => typeof each === 'string');
    return areTexts ? parseStunAddresses(kept.join()) : [];
  } catch {
    return [];
  }
}

export function saveStunOverride(
  store: Pick<KeyValueStore, 'set' | 'remove'>,
  addresses: readonly string[],
  record: StunRecord = STUN_RECORD,
): void {
  if (addresses.length === 0) store.remove(record);
  else store.set(record, JSON.stringify(addresses));
}
