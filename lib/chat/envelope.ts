import { isRecord } from '../check.ts';
import { sha256 } from '../crypto/hash.ts';
import { decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { verifyDigest } from '../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent, tagValue } from '../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../nostr/event-verifier.ts';
import { evaluateAccess, type RoomPolicy } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { capExpirationTag } from '../room/events/expiration.ts';
import { hexEquals } from '../room/hex.ts';
import { KINDS } from '../room/kinds.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import type { ChatMessage } from './message.ts';
import { readMessage } from './read-message.ts';

export type SealOptions = {
  /** Where the message goes: see `deriveChannel`. */
  readonly stream: ScopeKey;
  readonly deviceSk: Uint8Array;
  /** Whole seconds. */
  readonly expiresAt?: number | undefined;
  /** Only tests hand one in. */
  readonly nonce?: Uint8Array;
};

export type OpenOptions = {
  readonly roomId: string;
  readonly stream: ScopeKey;
  /** Whole seconds. */
  readonly now: number;
  readonly policy?: RoomPolicy | undefined;
  /** Whoever has checked the event's signature before can say so here: it is the dearest part of reading. */
  readonly verify?: EventCheck | undefined;
};

/** Clocks differ. Anything further ahead would stand below everybody's messages for too long. */
const MAX_SECONDS_AHEAD = 300;
const ENVELOPE_2_LABEL = 'quendle/v1/chat-envelope-2';

/** Envelope 1: the message itself, in an event that the device signs. Throws rather than send what nobody would read. */
export function sealChatMessage(message: ChatMessage, { stream, deviceSk, expiresAt, nonce }: SealOptions): NostrEvent {
  const readable = readMessage(message);
  if (!readable) throw new Error('this message is malformed');
  const content = encryptNip44(JSON.stringify(readable), stream.key, nonce);
  const tags = capExpirationTag([['d', stream.id]], expiresAt);
  const event = signEvent({ kind: KINDS.CHAT, created_at: readable.sentAt, tags, content }, deviceSk);
  if (event.pubkey !== readable.device) throw new Error('a chat message is signed by the device it names');
  return event;
}

/** The message, if the room lets its sender speak and they really said it. */
export function parseChatEvent(event: NostrEvent, options: OpenOptions): ChatMessage | null {
  const { roomId, stream, now, policy, verify = verifyEventUncached } = options;
  if (event.kind !== KINDS.CHAT || !hexEquals(tagValue(event, 'd') ?? '', stream.id)) return null;
  const envelope = openEnvelope(event, stream.key);
  const message = readMessage(envelope?.message);
  if (!envelope || !message || message.sentAt > now + MAX_SECONDS_AHEAD) return null;

  if (!isAdmitted(message, roomId, policy)) return null;
  const isFromDevice = envelope.sig
    ? message.sentAt === event.created_at &&
      verifyDigest(envelope.sig, envelope2Digest(event, roomId, envelope.body), message.device)
    : hexEquals(event.pubkey, message.device);
  return isFromDevice && verify(event) ? message : null;
}

function isAdmitted(message: ChatMessage, roomId: string, policy: RoomPolicy | undefined): boolean {
  const { participant, device, credential, proof, sentAt } = message;
  // judged as things stood when it was sent: a pass that has run out since does not unsay the message
  const vouched = verifyDeviceCredential(credential, { roomId, now: sentAt });
  if (!vouched.ok || vouched.participant !== participant || vouched.device !== device) return false;
  return !policy || evaluateAccess(policy, participant, proof, sentAt, roomId).admitted;
}

type Envelope =
  | { readonly message: unknown; readonly sig?: undefined }
  /** Envelope 2 hides the device from relays: a one-time key signs the event, and the device signs the body. */
  | { readonly message: unknown; readonly sig: string; readonly body: string };

function openEnvelope(event: NostrEvent, key: Uint8Array): Envelope | null {
  try {
    const content: unknown = JSON.parse(decryptNip44(event.content, key));
    if (!isRecord(content) || !('v' in content)) return { message: content };
    const { v, body, sig } = content;
    if (v !== 2 || typeof body !== 'string' || typeof sig !== 'string' || !/^[0-9a-f]{128}$/.test(sig)) return null;
    return Object.keys(content).length === 3 ? { message: JSON.parse(body), sig, body } : null;
  } catch {
    // sealed with another key, or no JSON
    return null;
  }
}

const envelope2Digest = (event: NostrEvent, roomId: string, body: string): Uint8Array =>
  sha256(
    [ENVELOPE_2_LABEL, roomId, tagValue(event, 'd') ?? '', event.pubkey]
      .map((part) => part.toLowerCase())
      .concat(String(event.created_at), body)
      .join(':'),
  );
