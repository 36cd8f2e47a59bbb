import { fromHex, toHex } from '../crypto/bytes.ts';
import { hmacSha256 } from '../crypto/hash.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';

/** What a node learns of a room: the same for each grant, and nothing that others could know it by. */
export const roomScope = (pairingSecret: string, roomId: string): string =>
  toHex(hmacSha256(fromHex(pairingSecret), `wirrel-scope-v1:${roomId}`));

/** With this key the device speaks to nodes, so that they do not learn which one it is in the room. */
export const deviceRelaySecret = (deviceSk: Uint8Array): Uint8Array => hmacSha256(deviceSk, 'wirrel-device-v1');

/** As the device announces it to the room. */
export const deviceRelayKey = (deviceSk: Uint8Array): string => publicKeyOf(deviceRelaySecret(deviceSk));
