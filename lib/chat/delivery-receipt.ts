import { isHexKeyInAnyCase, isRecord } from '../check.ts';
import { toHex, utf8, wipe } from '../crypto/bytes.ts';
import { hkdfSha256, sha256 } from '../crypto/hash.ts';
import { decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { publicKeyOf, signDigest, verifyDigest } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent, tagValue } from '../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../nostr/event-verifier.ts';
import { parseJson } from '../parse-json.ts';
import { evaluateAccess, type RoomPolicy, type RozudovProof } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { capExpirationTag, type Expiry } from '../room/events/expiration.ts';
import { hexEquals } from '../room/hex.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import { statementDigest } from '../room/wire/sealed-statement.ts';

/** One device tells the room that it has received messages. Relays see neither the device nor the messages. */
export type DeliveryReceipt = {
  /** The conversation's `d` tag. */
  readonly stream: string;
  readonly createdAt: Seconds;
  readonly participant: string;
  readonly device: string;
  /** The device's credential for the room. */
  readonly credential: NostrEvent;
  readonly agent: boolean;
  /** Hashes of message ids: see `receiptIdHash`. */
  readonly got: readonly string[];
};

export type ReceiptSealing = {
  readonly roomId: string;
  readonly stream: ScopeKey;
  readonly deviceSk: Uint8Array;
  readonly credential: NostrEvent;
  readonly proof?: RozudovProof | undefined;
  readonly agent?: boolean | undefined;
  readonly createdAt: Seconds;
  /** Numbers the receipts of one second, from 0. */
  readonly index?: number | undefined;
  readonly expiresAt?: Expiry | undefined;
};

export type ReceiptOpening = {
  readonly roomId: string;
  /** The stream whose `d` tag the event has. */
  readonly stream: ScopeKey;
  readonly now: Seconds;
  readonly policy?: RoomPolicy | undefined;
  /** A caller that has checked the event's signature before passes its own function. */
  readonly verify?: EventCheck | undefined;
};

export const MAX_RECEIPT_IDS = 256;
/** Relays keep receipts no longer than this. */
export const RECEIPT_LIFE_SECONDS = 7 * 24 * 60 * 60;

/** Clocks may differ by this much. */
const AHEAD_SECONDS = 60;
const MOST_TAGS = 4;
/** One device confirms at most a few thousand messages in one second. */
const MOST_IN_SECOND = 64;
const LONGEST_EVENT = 16_384;

const LABEL = 'quendle/v1/delivery-receipt';
const ID_LABEL = 'quendle/v1/delivery-receipt-id:';
const KEY_LABEL = 'quendle/v1/delivery-receipt-key';
const OUTER_LABEL = 'quendle/v1/delivery-receipt-outer';

/** How a receipt names a message. Only readers who know the message recognise it. */
export const receiptIdHash = (messageId: string): string => toHex(sha256(ID_LABEL + messageId)).slice(0, 16);

/** Throws the sentence that says what is wrong. */
export function buildDeliveryReceipt(messageIds: readonly string[], sealing: ReceiptSealing): NostrEvent {
  const { roomId, stream, deviceSk, credential, proof, agent, createdAt, index = 0, expiresAt } = sealing;
  const got = [...new Set(messageIds.map(receiptIdHash))];
  if (got.length === 0 || got.length > MAX_RECEIPT_IDS) throw new Error('a receipt names 1 to 256 messages');
  if (!isCount(createdAt)) throw new Error('a receipt time is a whole number of seconds');
  if (!isCount(index)) throw new Error('a receipt index is a whole number');
  if (!isHexKeyInAnyCase(stream.id)) throw new Error('a receipt rides a chat stream');
  const device = publicKeyOf(deviceSk);
  const pass = verifyDeviceCredential(credential, { roomId, now: createdAt });
  if (!pass.ok || pass.device !== device) throw new Error("a receipt carries this device's credential for the room");

  const { participant } = pass;
  const isAgent = agent ? { agent } : {};
  const body = JSON.stringify({ v: 1, room: roomId, participant, device, credential, proof, ...isAgent, got });
  const end = ['expiration', String(createdAt + RECEIPT_LIFE_SECONDS)];
  const tags = capExpirationTag([['d', stream.id], end], expiresAt);
  const key = hkdfSha256(stream.key, KEY_LABEL);
  const outerSk = oneTimeKey(deviceSk, stream.id, createdAt, index);
  try {
    const outer = { tags, created_at: createdAt, pubkey: publicKeyOf(outerSk) };
    const sig = signDigest(statementDigest(outer, LABEL, roomId, body), deviceSk);
    const content = encryptNip44(JSON.stringify({ v: 1, body, sig }), key);
    const event = signEvent({ kind: ROOM_EVENT_KINDS.DELIVERY_RECEIPT, created_at: createdAt, tags, content }, outerSk);
    if (utf8(JSON.stringify(event)).length > LONGEST_EVENT) throw new Error('receipt too large; split its messages');
    return event;
  } finally {
    wipe(key);
    wipe(outerSk);
  }
}

const oneTimeKey = (deviceSk: Uint8Array, stream: string, createdAt: Seconds, index: number): Uint8Array =>
  hkdfSha256(deviceSk, `${OUTER_LABEL}:${stream}:${createdAt}:${index}`);

/** The key that signed the receipt, if this device has sent it. Only this key can delete it. */
export function ownReceiptKey(
  event: NostrEvent,
  stream: ScopeKey,
  { deviceSk, device }: { readonly deviceSk: Uint8Array; readonly device: string },
): Uint8Array | null {
  const sealed = openEnvelope(event.content, stream.key);
  const body = sealed && readBody(sealed.body);
  if (!body || body.device !== device || typeof body.room !== 'string') return null;
  // other people can send a copy under their own keys, and searching for each of those would take twenty times as long
  if (!verifyDigest(sealed.sig, statementDigest(event, LABEL, body.room, sealed.body), device)) return null;
  for (let index = 0; index < MOST_IN_SECOND; index++) {
    const key = oneTimeKey(deviceSk, stream.id, event.created_at, index);
    if (publicKeyOf(key) === event.pubkey) return key;
    wipe(key);
  }
  return null;
}

/** The receipt, if it comes from a device that may be in the room. */
export function openDeliveryReceipt(event: NostrEvent, opening: ReceiptOpening): DeliveryReceipt | null {
  const { roomId, stream, now, policy, verify = verifyEventUncached } = opening;
  if (event.kind !== ROOM_EVENT_KINDS.DELIVERY_RECEIPT || !isTimely(event, now)) return null;
  const sealed = hexEquals(tagValue(event, 'd') ?? '', stream.id) ? openEnvelope(event.content, stream.key) : null;
  const body = sealed && readBody(sealed.body);
  if (!body || body.room !== roomId) return null;

  const { participant, device, credential, proof, agent, got } = body;
  const pass = verifyDeviceCredential(credential, { roomId, now: event.created_at });
  if (!pass.ok || pass.device !== device || pass.participant !== participant) return null;
  if (policy && !evaluateAccess(policy, participant, proof, event.created_at, roomId).admitted) return null;
  if (!verifyDigest(sealed.sig, statementDigest(event, LABEL, roomId, sealed.body), device) || !verify(event))
    return null;
  return { stream: stream.id, createdAt: event.created_at, participant, device, credential, agent, got };
}

function isTimely({ created_at, tags, content }: NostrEvent, now: Seconds): boolean {
  if (content.length > LONGEST_EVENT || created_at > now + AHEAD_SECONDS || created_at < now - RECEIPT_LIFE_SECONDS)
    return false;
  const names = new Set(tags.map(([name]) => name));
  if (tags.length > MOST_TAGS || names.size < tags.length || !tags.every((tag) => tag.length > 1)) return false;
  const expiration = tagValue({ tags }, 'expiration') ?? '';
  const end = Number(expiration);
  return (
    /^[1-9]\d*$/.test(expiration) &&
    end > now &&
    end > created_at &&
    end <= created_at + RECEIPT_LIFE_SECONDS + AHEAD_SECONDS
  );
}

function openEnvelope(content: string, streamKey: Uint8Array): { readonly body: string; readonly sig: string } | null {
  const key = hkdfSha256(streamKey, KEY_LABEL);
  try {
    const envelope = parseJson(decryptNip44(content, key));
    if (!isRecord(envelope) || envelope.v !== 1 || Object.keys(envelope).length !== 3) return null;
    const { body, sig } = envelope;
    return typeof body === 'string' && typeof sig === 'string' ? { body, sig } : null;
  } catch {
    return null; // it was sealed with another key
  } finally {
    wipe(key);
  }
}

function readBody(text: string) {
  const body = parseJson(text);
  if (!isRecord(body) || body.v !== 1) return null;
  const { room, participant, device, proof, agent, got } = body;
  const credential = readEvent(body.credential);
  if (
    !isHexKeyInAnyCase(participant) ||
    !isHexKeyInAnyCase(device) ||
    !credential ||
    !(proof === undefined || isRecord(proof))
  )
    return null;
  if (!Array.isArray(got) || got.length === 0 || got.length > MAX_RECEIPT_IDS || !got.every(isIdHash)) return null;
  if (new Set(got).size < got.length) return null;
  return { room, participant, device, credential, proof, agent: agent === true, got: got as readonly string[] };
}

const isIdHash = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{16}$/.test(value);
const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
