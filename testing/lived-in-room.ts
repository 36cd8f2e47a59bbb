/*
 * Makes a room with members and a history of sealed messages, ready to be put on a relay. The
 * room's id and key both come from its secret, and every message is sealed with them. `talk` takes
 * the members by turns and asks each for the pass of the day on which the message is dated. It
 * publishes nothing itself but returns the events, oldest first.
 */
import { sealChatMessage } from '../lib/chat/envelope.ts';
import { PUBLIC_WEB_HOST } from '../lib/config/endpoints.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, systemClock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { createDeviceCredential } from '../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { encodeRoomLink } from '../lib/room/links/room-link.ts';
import { deriveRoom, generateRoomSecret } from '../lib/room/room-keys.ts';

export const MINUTE = 60;
/**
 * In seconds, as the clock gives them: 86,400.
 */
export const DAY = 24 * 60 * MINUTE;

export type LivedInRoom = ReturnType<typeof createLivedInRoom>;
type Member = ReturnType<typeof createMember>;

type RoomOptions = {
  readonly members?: number;
  readonly name?: string;
  /** The secret of a room that exists already. */
  readonly secret?: Uint8Array;
  readonly clock?: Clock;
};

/** A room whose people write to each other. Everybody spends their time in such rooms, not in empty ones. */
export function createLivedInRoom(
  relay: string,
  { members = 3, name, secret = generateRoomSecret(), clock = systemClock }: RoomOptions = {},
) {
  const { roomId, roomKey } = deriveRoom(secret);
  const people = Array.from({ length: members }, () => createMember(roomId));

  return {
    roomId,
    keys: { id: roomId, key: roomKey },
    link: encodeRoomLink(`https://${PUBLIC_WEB_HOST}/j/`, { secret, relays: [relay], iceUrls: [], name: name ?? null }),
    people,
    /** So many messages by turns, evenly over the time until now. The last one says `lastWords`. */
    async talk(count: number, seconds: number, lastWords: string): Promise<readonly NostrEvent[]> {
      const end = nowSeconds(clock);
      const events: NostrEvent[] = [];
      // Counts down to 0, the message sent now. With 4 messages over 400 seconds they lie 300,
      // 200, 100 and 0 seconds back, and with 3 members they come from people 0, 2, 1 and 0. A
      // count of 0 gives no message, not even the last words.
      for (let left = count - 1; left >= 0; left--) {
        const { deviceSk, passOf, ...who } = people[left % members] as Member;
        const sentAt = end - Math.floor((left * seconds) / count);
        const text =
          left === 0 ? lastWords : `With ${left} more to come, this is what has been said about Saturday so far`;
        const message = { ...who, id: toHex(randomBytes(16)), credential: await passOf(sentAt), text, sentAt };
        events.push(sealChatMessage(message, { stream: { id: roomId, key: roomKey }, deviceSk }));
      }
      return events;
    },
  };
}

function createMember(roomId: string) {
  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const passes = new Map<number, Promise<NostrEvent>>();
  return {
    deviceSk,
    device,
    participant: identity.pubkey,
    /** Each day has a pass of its own, which readers have to check. */
    passOf(time: number): Promise<NostrEvent> {
      // Start of the UTC day: 200,000 becomes 172,800, and the pass lasts until 345,600, a full
      // day beyond its own.
      const now = time - (time % DAY);
      const terms = { identity, devicePubkey: device, roomId, now, expiresAt: now + 2 * DAY };
      const pass = passes.get(now) ?? createDeviceCredential(terms);
      // Keeps the promise, not its result, so calls for the same day share one pass even while it
      // is being made.
      passes.set(now, pass);
      return pass;
    },
  };
}
