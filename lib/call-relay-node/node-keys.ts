import { fromHex, toHex } from '../crypto/bytes.ts';
import { hmacSha256 } from '../crypto/hash.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';

/** The name under which a node knows a room. It is the same for each grant, and does not tell other people which room it is. */
export const roomScope = (pairingSecret: string, roomId: string): string =>
  toHex(hmacSha256(fromHex(pairingSecret), `wirrel-scope-v1:${roomId}`));

/** The device's secret key for nodes. It is another one than in the room, so that nodes cannot recognise the device there. */
export const deviceRelaySecret = (deviceSk: Uint8Array): Uint8Array => hmacSha256(deviceSk, 'wirrel-device-v1');

/** The public half of that key, which the device announces to the room. */
export const deviceRelayKey = (deviceSk: Uint8Array): string => publicKeyOf(deviceRelaySecret(deviceSk));
