import { isMessageId, isRecord, readHexKey } from '../check.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import type { AgentOwnerAttestation } from '../room/wire/agent-owner.ts';
import type { StillImage } from '../room/wire/roster-profile.ts';
import type { ArtworkRef, AttachmentRef } from './attachments.ts';
import type { BoardChunk } from './board-chunks.ts';

/** Names one message. Senders choose the ids, so an id alone may stand for somebody else's message. */
export type MessageRef = {
  readonly messageId: string;
  /** 64 lower-case hex digits, as every key here. */
  readonly participant: string;
};

/** Names the message that it is about. */
export type Reaction = MessageRef & {
  readonly emoji: string;
  /** False takes the reaction back. */
  readonly active: boolean;
  /** Grows with each change of mind: the highest one counts. */
  readonly revision: number;
  /** With a thumbs-up: how an agent confirms that it got a message. */
  readonly receipt?: 'received';
};

/** Leads one person into a private conversation. */
export type ChatInvite = { readonly to: string; readonly room: string; readonly link: string };

/**
 * What travels in every conversation. There is always a text. Beside it a message says at most one thing about another
 * message (`reaction`, `replaces`, `retracts`) or carries an `invite`.
 */
export type ChatMessage = {
  readonly id: string;
  readonly participant: string;
  readonly device: string;
  /** The participant's word that this device speaks for them in this room. */
  readonly credential: NostrEvent;
  readonly proof?: RozudovProof | undefined;
  readonly name?: string | undefined;
  /** A line of somebody's speech, or an order to agents. */
  readonly kind?: 'transcript' | 'directive' | undefined;
  /** Whose speech a transcript line is. */
  readonly speaker?: string | undefined;
  readonly text: string;
  /** Whole seconds. */
  readonly sentAt: number;
  readonly sentAtMs?: number | undefined;
  readonly reaction?: Reaction | undefined;
  readonly attachments?: readonly AttachmentRef[] | undefined;
  readonly artwork?: readonly ArtworkRef[] | undefined;
  /** The picture of a change of the room's logo, or null when the change takes it away. Only on the control channel. */
  readonly roomLogo?: StillImage | null | undefined;
  /** The person for whom an agent speaks: proven, or only as it says itself. */
  readonly owner?: AgentOwnerAttestation | undefined;
  readonly ownerClaim?: AgentOwnerAttestation | undefined;
  readonly reply?: MessageRef | undefined;
  /** The message that began the thread. */
  readonly thread?: MessageRef | undefined;
  /** The id of the sender's own message that this one corrects. */
  readonly replaces?: string | undefined;
  /** The id of the sender's own message that this one takes back. */
  readonly retracts?: string | undefined;
  /** Keys, or "everyone". */
  readonly mentions?: readonly string[] | undefined;
  readonly invite?: ChatInvite | undefined;
  /** A step that its sender has signed, which `lib/assignments` checks. Only on the channel for them. */
  readonly assignment?: NostrEvent | undefined;
  /** Only on the channel of the room's board. */
  readonly board?: BoardChunk | undefined;
  /** How the message reached this device. Never sent along, and absent until a relay has delivered the message. */
  readonly lane?: 'public' | undefined;
  /** The `d` tag under which it came, which tells the room's key. Never sent along either. */
  readonly stream?: string | undefined;
};

export const ASSIGNMENTS_CHANNEL = 'assignments';

/** Of these fields a message has one at most, since each of them says what it is about. */
export const SUBJECTS = ['reaction', 'replaces', 'retracts', 'invite', 'roomLogo'] as const;

/** Words of its own, and not something about another message. */
export const isPlainMessage = ({ reaction, replaces, retracts, invite }: ChatMessage): boolean =>
  !reaction && replaces === undefined && retracts === undefined && !invite;

/** In UTF-16 code units, as text fields count. */
export const MAX_TEXT_LENGTH = 2000;
const MAX_LINK_LENGTH = 8192;

export const messageKey = ({ participant, messageId }: MessageRef): string =>
  `${participant.toLowerCase()}:${messageId}`;

export const refOf = ({ id, participant }: Pick<ChatMessage, 'id' | 'participant'>): MessageRef => ({
  messageId: id,
  participant,
});

/** The order in which everybody sees a conversation. */
export function compareMessages(a: ChatMessage, b: ChatMessage): number {
  return sentMs(a) - sentMs(b) || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);
}

export const sentMs = ({ sentAt, sentAtMs }: ChatMessage): number => sentAtMs ?? sentAt * 1000;

export function parseMessageRef(value: unknown): MessageRef | null {
  if (!isRecord(value) || !isMessageId(value.messageId)) return null;
  const participant = readHexKey(value.participant);
  return participant ? { messageId: value.messageId, participant } : null;
}

export function parseChatInvite(value: unknown): ChatInvite | null {
  if (!isRecord(value)) return null;
  const { link } = value;
  const to = readHexKey(value.to);
  const room = readHexKey(value.room);
  if (!to || !room || typeof link !== 'string' || !link || link.length > MAX_LINK_LENGTH) return null;
  return { to, room, link };
}
