import { isHexKey } from '../check.ts';
import { concatBytes, fromHex, utf8 } from '../crypto/bytes.ts';
import { hkdfSha256 } from '../crypto/hash.ts';
import { publicKeyOf, secretKeyFrom } from '../crypto/nostr-keys.ts';

/**
 * A key to which one wrap is addressed. Every holder of the room's key can derive it. Others cannot tell which of these keys
 * belong together.
 */
export type DropKey = { readonly secretKey: Uint8Array; readonly publicKey: string };

const MATERIAL_LABEL = 'quendle/dead-drop/room/v1';
const KEY_LABEL = 'quendle/dead-drop/key/v1';

const MATERIAL_BYTES = 65;
/** Marks material that was derived from a room key. */
const FROM_ROOM_KEY = 16;
const MOST_COUNTERS = 65_536;

/** The material from which all drop keys for one key of a room are derived. */
export function deadDropKey(roomKey: Uint8Array): Uint8Array {
  if (roomKey.length !== 32) throw new Error('room key must be 32 bytes');
  const secret = hkdfSha256(roomKey, 'ikm', utf8(MATERIAL_LABEL));
  return concatBytes(Uint8Array.of(FROM_ROOM_KEY), secret, new Uint8Array(32));
}

/** The drop key of a sending member for one hour (since 1970). `counter` distinguishes their wraps within the hour. */
export function deriveDropKey(material: Uint8Array, hour: number, sender: string, counter = 0): DropKey {
  if (material.length !== MATERIAL_BYTES) throw new Error('ikm must be 65 bytes');
  if (!Number.isSafeInteger(hour) || hour < 0) throw new Error('epoch index must be a non-negative integer');
  if (!Number.isSafeInteger(counter) || counter < 0 || counter >= MOST_COUNTERS) {
    throw new Error('counter must be an integer from 0 to 65535');
  }
  if (!isHexKey(sender)) throw new Error('sender must be a 32-byte x-only public key as lower-case hex');

  const numbers = new DataView(new ArrayBuffer(10));
  numbers.setBigUint64(0, BigInt(hour));
  numbers.setUint16(8, counter);
  const [hourBytes, counterBytes] = [new Uint8Array(numbers.buffer, 0, 8), new Uint8Array(numbers.buffer, 8)];
  const info = concatBytes(utf8('drop\0'), hourBytes, fromHex(sender), counterBytes);
  for (let attempt = 0; ; attempt++) {
    const tried = attempt === 0 ? info : concatBytes(info, Uint8Array.of(attempt));
    const secretKey = secretKeyFrom(hkdfSha256(material, tried, utf8(KEY_LABEL)));
    if (secretKey) return { secretKey, publicKey: publicKeyOf(secretKey) };
  }
}
