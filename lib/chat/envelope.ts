import { isMessageId, isRecord } from '../check.ts';
import { wipe } from '../crypto/bytes.ts';
import { hkdfSha256 } from '../crypto/hash.ts';
import { encryptNip44 } from '../crypto/nip44.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, signEvent, tagValue } from '../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../nostr/event-verifier.ts';
import { evaluateAccess, type RoomPolicy } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { capExpirationTag, type Expiry } from '../room/events/expiration.ts';
import { hexEquals } from '../room/hex.ts';
import { KINDS } from '../room/kinds.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import { openStatement, statementDigest } from '../room/wire/sealed-statement.ts';
import type { ChatMessage } from './message.ts';
import { readMessage } from './read-message.ts';

export type SealOptions = {
  /** The stream of the message: see `deriveChannel`. */
  readonly stream: ScopeKey;
  /** The name of the channel. Undefined for the room's own chat. Some channels carry more than text. */
  readonly channel?: string | undefined;
  readonly deviceSk: Uint8Array;
  readonly expiresAt?: Expiry | undefined;
  /** Only tests pass a nonce. */
  readonly nonce?: Uint8Array;
} & (
  | { readonly envelope?: 1 }
  /** Hides from relays which device has written the message. */
  | { readonly envelope: 2; readonly roomId: string }
);

export type OpenOptions = {
  readonly roomId: string;
  readonly stream: ScopeKey;
  /** The name of the channel. Undefined for the room's own chat. Some channels carry more than text. */
  readonly channel?: string | undefined;
  readonly now: Seconds;
  /** By how much the sender's clock may be ahead. */
  readonly secondsAhead?: number | undefined;
  readonly policy?: RoomPolicy | undefined;
  /**
   * A caller that has checked the event's signature before passes its own function, because this is the most expensive part of
   * reading.
   */
  readonly verify?: EventCheck | undefined;
  /** The same for the signature of the sender's credential. */
  readonly verifyPass?: ((credential: NostrEvent) => boolean) | undefined;
};

/** Clocks differ. A message from further ahead would stand below all others for too long. */
export const MAX_SECONDS_AHEAD = 300;
const ENVELOPE_2_LABEL = 'quendle/v1/chat-envelope-2';
const ONE_TIME_LABEL = 'quendle/v1/chat-outer';

/**
 * Envelope 1 is the message itself, in an event that the device signs. In envelope 2 the device signs the message, and a key that
 * serves this once signs the event. Throws for a message that readers would refuse.
 */
export function sealChatMessage(message: ChatMessage, options: SealOptions): NostrEvent {
  const { stream, channel, deviceSk, expiresAt, nonce } = options;
  const readable = readMessage(message, channel);
  if (!readable) throw new Error(faultOf(message));
  if (publicKeyOf(deviceSk) !== readable.device) throw new Error('a chat message is signed by the device it names');
  const body = JSON.stringify(readable);
  const outer = {
    kind: KINDS.CHAT,
    created_at: readable.sentAt,
    tags: capExpirationTag([['d', stream.id]], expiresAt),
  };
  if (options.envelope !== 2) return signEvent({ ...outer, content: encryptNip44(body, stream.key, nonce) }, deviceSk);

  const outerSk = oneTimeKey(deviceSk, stream, readable.id);
  try {
    const place = { ...outer, pubkey: publicKeyOf(outerSk) };
    const sig = signDigest(statementDigest(place, ENVELOPE_2_LABEL, options.roomId, body), deviceSk);
    const content = encryptNip44(JSON.stringify({ v: 2, body, sig }), stream.key, nonce);
    return signEvent({ ...outer, content }, outerSk);
  } finally {
    wipe(outerSk);
  }
}

const oneTimeKey = (deviceSk: Uint8Array, stream: ScopeKey, messageId: string): Uint8Array =>
  hkdfSha256(deviceSk, `${ONE_TIME_LABEL}:${stream.id.toLowerCase()}:${messageId}`);

/** A message whose event a one-time key has signed. Only this key can delete it, and the caller wipes it. */
export type OwnMessage = { readonly event: NostrEvent; readonly sk: Uint8Array };

/** The messages in envelope 2 that this device has sent in the streams. Relays know those in envelope 1 by the device's key. */
export function findOwnMessages(
  events: readonly NostrEvent[],
  streams: readonly ScopeKey[],
  deviceSk: Uint8Array,
): readonly OwnMessage[] {
  const device = publicKeyOf(deviceSk);
  return events.flatMap((event) => {
    const stream = streams.find(({ id }) => hexEquals(tagValue(event, 'd') ?? '', id));
    if (event.kind !== KINDS.CHAT || event.pubkey === device || !stream) return [];
    // the one-time key alone proves whose message it is, so the room plays no part
    const { content } = openStatement(event, { roomId: '', key: stream.key, label: ENVELOPE_2_LABEL }) ?? {};
    if (!isRecord(content) || content.device !== device || !isMessageId(content.id)) return [];
    const sk = oneTimeKey(deviceSk, stream, content.id);
    if (publicKeyOf(sk) === event.pubkey) return [{ event, sk }];
    wipe(sk);
    return [];
  });
}

/** The message, if the room admits its sender and it is really theirs. */
export function parseChatEvent(event: NostrEvent, options: OpenOptions): ChatMessage | null {
  const { roomId, stream, channel, verify = verifyEventUncached } = options;
  const latest = options.now + (options.secondsAhead ?? MAX_SECONDS_AHEAD);
  if (event.kind !== KINDS.CHAT || !hexEquals(tagValue(event, 'd') ?? '', stream.id)) return null;
  const statement = openStatement(event, { roomId, key: stream.key, label: ENVELOPE_2_LABEL });
  const message = statement && readMessage(statement.content, channel);
  if (!message || message.sentAt > latest || !isAdmitted(message, options)) return null;
  return statement.isFrom(message.device, message.sentAt) && verify(event) ? message : null;
}

function isAdmitted(message: ChatMessage, { roomId, policy, verifyPass }: OpenOptions): boolean {
  const { participant, device, credential, proof, sentAt } = message;
  // checked for the time when it was sent: a credential that has expired since does not make the message invalid
  const vouched = verifyDeviceCredential(credential, { roomId, now: sentAt }, verifyPass);
  if (!vouched.ok || vouched.participant !== participant || vouched.device !== device) return false;
  return !policy || evaluateAccess(policy, participant, proof, sentAt, roomId).admitted;
}

function faultOf({ roomLogo, assignment, board }: ChatMessage): string {
  if (assignment) return 'Invalid assignment envelope';
  if (board) return 'Invalid board envelope';
  return roomLogo === undefined ? 'this message is malformed' : 'Invalid room logo envelope';
}
