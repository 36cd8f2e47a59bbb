import { isRecord, readHexKey } from '../../check.ts';
import { conversationKey, encryptNip44, openNip44Object } from '../../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { eventId, type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import { capExpirationTag, type Expiry } from '../../room/events/expiration.ts';
import { ROOM_EVENT_KINDS } from '../../room/kinds.ts';
import { type CallSignal, readCallSignal, writeCallSignal } from './call-signal.ts';

/**
 * A signal travels in two layers: it is signed by its sender, and then sealed for its recipient in an event of a throwaway key.
 * So relays do not learn who calls whom.
 */

export type SignalSealing = {
  readonly roomId: string;
  readonly deviceSk: Uint8Array;
  /** The device that is to read it. */
  readonly recipient: string;
  readonly now: Seconds;
  readonly expiresAt?: Expiry | undefined;
};

export type SignalOpening = Pick<SignalSealing, 'roomId' | 'deviceSk' | 'now'> & {
  /** A caller that has checked the outer event before passes its own function. */
  readonly verify?: EventCheck | undefined;
};

export type OpenedSignal = {
  /** The id of the signed layer, so that a relay cannot make two signals of one. */
  readonly id: string;
  readonly from: string;
  readonly signal: CallSignal;
};

const KEPT_SECONDS = 60;
/** Older signals describe an outdated state. Clocks may differ by this much. */
const LATEST_SECONDS = 20;
const LONGEST_CONTENT = 131_072;
const MOST_TAGS = 16;
const MOST_TAG_PARTS = 8;
const LONGEST_TAG_PART = 2048;
/** The kind of a seal in NIP-59. */
const SEAL = 13;

export function sealCallSignal(signal: CallSignal, sealing: SignalSealing): NostrEvent {
  const { roomId, deviceSk, recipient, now, expiresAt } = sealing;
  const inner = signEvent(
    {
      kind: ROOM_EVENT_KINDS.SIGNAL,
      created_at: now,
      tags: [
        ['p', recipient],
        ['call-id', roomId],
        ['alt', 'Quendle call signalling'],
        ['quendle', '1'],
      ],
      content: JSON.stringify({ ...writeCallSignal(signal), roomId }),
    },
    deviceSk,
  );
  const throwawaySk = newSecretKey();
  const tags = [
    ['p', recipient],
    ['expiration', String(now + KEPT_SECONDS)],
  ];
  return signEvent(
    {
      kind: ROOM_EVENT_KINDS.SIGNAL_WRAP,
      created_at: now,
      tags: capExpirationTag(tags, expiresAt),
      content: encryptNip44(JSON.stringify(inner), conversationKey(throwawaySk, recipient)),
    },
    throwawaySk,
  );
}

export function openCallSignal(event: NostrEvent, opening: SignalOpening): OpenedSignal | null {
  const { roomId, deviceSk, now, verify = verifyEventUncached } = opening;
  if (event.kind !== ROOM_EVENT_KINDS.SIGNAL_WRAP || !isWithinBounds(event) || !verify(event)) return null;
  const inner = openInner(event, deviceSk);
  if (!inner || Math.abs(inner.created_at - now) > LATEST_SECONDS) return null;

  const calls = inner.tags.filter(([name]) => name === 'call-id');
  if (calls.length > 1 || !calls.every(([, id]) => readHexKey(id) === roomId)) return null;
  if (readHexKey(tagValue(inner, 'p')) !== publicKeyOf(deviceSk)) return null;
  const body = parseJson(inner.content);
  const signal = isRecord(body) && readHexKey(body.roomId) === roomId ? readCallSignal(body) : null;
  return signal && { id: inner.id, from: inner.pubkey, signal };
}

function isWithinBounds({ content, tags }: NostrEvent): boolean {
  if (content.length > LONGEST_CONTENT || tags.length > MOST_TAGS) return false;
  return tags.every((tag) => tag.length <= MOST_TAG_PARTS && tag.every((part) => part.length <= LONGEST_TAG_PART));
}

/** Opens the layer that identifies the sender. */
function openInner({ pubkey, content }: NostrEvent, deviceSk: Uint8Array): NostrEvent | null {
  const opened = openFrom(pubkey, content, deviceSk);
  const signed = readEvent(opened);
  if (!signed || !verifyEventUncached(signed)) return null;
  if (signed.kind === ROOM_EVENT_KINDS.SIGNAL) return signed;
  if (signed.kind !== SEAL) return null;
  // some clients seal an unsigned event, and then the seal's signature counts
  const rumour = readEvent({ ...openFrom(signed.pubkey, signed.content, deviceSk), sig: signed.sig });
  if (rumour?.kind !== ROOM_EVENT_KINDS.SIGNAL || rumour.pubkey !== signed.pubkey) return null;
  return eventId(rumour) === rumour.id ? rumour : null;
}

function openFrom(author: string, content: string, deviceSk: Uint8Array) {
  try {
    return openNip44Object(content, conversationKey(deviceSk, author));
  } catch {
    return null; // the author's key is not a point of the curve
  }
}
