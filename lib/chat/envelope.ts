import { encryptNip44 } from '../crypto/nip44.ts';
import { type NostrEvent, signEvent, tagValue } from '../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../nostr/event-verifier.ts';
import { evaluateAccess, type RoomPolicy } from '../room/access/room-policy.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { capExpirationTag, type Expiry } from '../room/events/expiration.ts';
import { hexEquals } from '../room/hex.ts';
import { KINDS } from '../room/kinds.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import { openStatement } from '../room/wire/sealed-statement.ts';
import type { ChatMessage } from './message.ts';
import { readMessage } from './read-message.ts';

export type SealOptions = {
  /** Where the message goes: see `deriveChannel`. */
  readonly stream: ScopeKey;
  /** Its name, unless it is the room's own conversation. Some channels carry more than words. */
  readonly channel?: string | undefined;
  readonly deviceSk: Uint8Array;
  /** Whole seconds. */
  readonly expiresAt?: Expiry | undefined;
  /** Only tests hand one in. */
  readonly nonce?: Uint8Array;
};

export type OpenOptions = {
  readonly roomId: string;
  readonly stream: ScopeKey;
  /** Its name, unless it is the room's own conversation. Some channels carry more than words. */
  readonly channel?: string | undefined;
  /** Whole seconds. */
  readonly now: number;
  /** How far ahead the sender's clock may be. */
  readonly secondsAhead?: number | undefined;
  readonly policy?: RoomPolicy | undefined;
  /** Whoever has checked the event's signature before can say so here: it is the dearest part of reading. */
  readonly verify?: EventCheck | undefined;
  /** The same for the signature of the sender's pass. */
  readonly verifyPass?: ((credential: NostrEvent) => boolean) | undefined;
};

/** Clocks differ. Anything further ahead would stand below everybody's messages for too long. */
export const MAX_SECONDS_AHEAD = 300;
const ENVELOPE_2_LABEL = 'quendle/v1/chat-envelope-2';

/** Envelope 1: the message itself, in an event that the device signs. Throws rather than send what nobody would read. */
export function sealChatMessage(message: ChatMessage, options: SealOptions): NostrEvent {
  const { stream, channel, deviceSk, expiresAt, nonce } = options;
  const readable = readMessage(message, channel);
  if (!readable) throw new Error(faultOf(message));
  const content = encryptNip44(JSON.stringify(readable), stream.key, nonce);
  const tags = capExpirationTag([['d', stream.id]], expiresAt);
  const event = signEvent({ kind: KINDS.CHAT, created_at: readable.sentAt, tags, content }, deviceSk);
  if (event.pubkey !== readable.device) throw new Error('a chat message is signed by the device it names');
  return event;
}

/** The message, if the room lets its sender speak and they really said it. */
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
  // judged as things stood when it was sent: a pass that has run out since does not unsay the message
  const vouched = verifyDeviceCredential(credential, { roomId, now: sentAt }, verifyPass);
  if (!vouched.ok || vouched.participant !== participant || vouched.device !== device) return false;
  return !policy || evaluateAccess(policy, participant, proof, sentAt, roomId).admitted;
}

function faultOf({ roomLogo, assignment, board }: ChatMessage): string {
  if (assignment) return 'Invalid assignment envelope';
  if (board) return 'Invalid board envelope';
  return roomLogo === undefined ? 'this message is malformed' : 'Invalid room logo envelope';
}
