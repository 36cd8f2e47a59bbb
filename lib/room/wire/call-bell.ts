import { toHex, wipe } from '../../crypto/bytes.ts';
import { hkdfSha256, hmacSha256, sha256 } from '../../crypto/hash.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { newSecretKey, publicKeyOf, signDigest } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';
import { type CallRecord, readCallRecord } from './roster-entry.ts';

/**
 * Tells devices that watch a room from outside, such as a sleeping phone, that a call begins or ends. Relays see a throwaway
 * key and a tag that changes every day, neither of which leads to the room.
 */
export type CallBell = {
  readonly roomId: string;
  /** The key of the room's present epoch. */
  readonly key: Uint8Array;
  readonly deviceSk: Uint8Array;
  readonly state: 'start' | 'answer' | 'end';
  readonly call: CallRecord;
  readonly createdAt: Seconds;
  readonly expiresAt?: Expiry | undefined;
  readonly credential?: NostrEvent | undefined;
};

/** A device that gets the bell later than this has missed the call. */
const BELL_SECONDS = 120;
const TAG_LENGTH = 32;

export function sealCallBell(bell: CallBell): NostrEvent {
  const { roomId, key, deviceSk, state, credential, createdAt, expiresAt } = bell;
  const call = readCallRecord(bell.call);
  if (!call) throw new Error('call bell: malformed call');
  const statement = [LABELS.callBell, roomId, state, call.id, call.since, createdAt].join(':');
  const sig = signDigest(sha256(statement), deviceSk);
  const content = JSON.stringify({ v: 1, state, call, device: publicKeyOf(deviceSk), sig, credential });

  const tags = [
    ['d', callBellTag(key, createdAt)],
    ['expiration', String(createdAt + BELL_SECONDS)],
  ];
  const bellKey = hkdfSha256(key, LABELS.callBellKey);
  const throwawaySk = newSecretKey();
  try {
    return signEvent(
      {
        kind: ROOM_EVENT_KINDS.CALL_BELL,
        created_at: createdAt,
        tags: capExpirationTag(tags, expiresAt),
        content: encryptNip44(content, bellKey),
      },
      throwawaySk,
    );
  } finally {
    wipe(bellKey);
    wipe(throwawaySk);
  }
}

/** The tag by which a room's bells of one day (UTC) are found. */
export function callBellTag(epochKey: Uint8Array, seconds: Seconds): string {
  const day = new Date(seconds * 1000).toISOString().slice(0, 10);
  const mark = hmacSha256(hkdfSha256(epochKey, LABELS.callBellTag), `quendle-call-bell-v1|${day}`);
  return toHex(mark).slice(0, TAG_LENGTH);
}
