/*
 * Makes a room link and a sealed conversation of 400 messages from one participant. Nothing is
 * sent here; the relay's address only goes into the link. The room's id and key come from the same
 * secret that the link carries, so the link and the events belong together.
 */
import { sealChatMessage } from '../lib/chat/envelope.ts';
import { PUBLIC_WEB_HOST } from '../lib/config/endpoints.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { createDeviceCredential } from '../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../lib/room/room-keys.ts';

const MESSAGES = 400;
const SECONDS_BETWEEN = 60;
export const LAST_WORDS = 'So it is settled, see you on Saturday';

/** A room in which somebody has written for hours. People spend their time in such rooms, not in empty ones. */
export async function longRoom(relay: string): Promise<{ link: string; events: readonly NostrEvent[] }> {
  const secret = generateRoomSecret();
  const { roomId, roomKey } = deriveRoom(secret);
  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  // The participant has a key of its own, apart from the device's, and the credential names them
  // both.
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const end = nowSeconds(systemClock);
  // 400 messages a minute apart begin 24000 seconds ago, and the last one is dated a minute before
  // `end`. The credential runs from `begin` to `end` and so covers every one of them.
  const begin = end - MESSAGES * SECONDS_BETWEEN;
  const terms = { identity, devicePubkey: device, roomId, now: begin, expiresAt: end };
  const credential = await createDeviceCredential(terms);

  const events = Array.from({ length: MESSAGES }, (_, index) => {
    const text = index === MESSAGES - 1 ? LAST_WORDS : `Line ${index} of what has been said about Saturday so far`;
    const who = { participant: identity.pubkey, device, credential, name: 'Eve' };
    const message = { ...who, id: toHex(randomBytes(16)), text, sentAt: begin + index * SECONDS_BETWEEN };
    return sealChatMessage(message, { stream: { id: roomId, key: roomKey }, deviceSk });
  });
  return { link: encodeRoomLink(`https://${PUBLIC_WEB_HOST}/j/`, { secret, relays: [relay], iceUrls: [] }), events };
}
