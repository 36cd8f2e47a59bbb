import { isMessageId, isRecord, readHexKey } from '../check.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import type { AgentOwnerAttestation } from '../room/wire/agent-owner.ts';
import type { StillImage } from '../room/wire/roster-profile.ts';
import type { ArtworkRef, AttachmentRef } from './attachments.ts';
import type { BoardChunk } from './board-chunks.ts';

/** Identifies one message. Senders choose the ids, so another person's message may have the same one. */
export type MessageRef = {
  readonly messageId: string;
  /** 64 lower-case hex digits, like every key here. */
  readonly participant: string;
};

/** Also identifies the message to which it belongs. */
export type Reaction = MessageRef & {
  readonly emoji: string;
  /** False takes the reaction back. */
  readonly active: boolean;
  /** Rises with each change: the highest one counts. */
  readonly revision: number;
  /** Present with a thumbs-up with which an agent confirms that it got a message. */
  readonly receipt?: 'received';
};

/** Invites one person to a private conversation. */
export type ChatInvite = { readonly to: string; readonly room: string; readonly link: string };

/**
 * What travels in every conversation. There is always a text. In addition, a message has at most one reference to another
 * message (`reaction`, `replaces`, `retracts`) or an `invite`.
 */
export type ChatMessage = {
  readonly id: string;
  readonly participant: string;
  readonly device: string;
  /** The participant's signed permission for this device to speak for them in this room. */
  readonly credential: NostrEvent;
  readonly proof?: RozudovProof | undefined;
  readonly name?: string | undefined;
  /** A line in the transcript of a person's speech, or an order to agents. */
  readonly kind?: 'transcript' | 'directive' | undefined;
  /** The person whose speech a transcript line has. */
  readonly speaker?: string | undefined;
  readonly text: string;
  readonly sentAt: Seconds;
  readonly sentAtMs?: number | undefined;
  readonly reaction?: Reaction | undefined;
  readonly attachments?: readonly AttachmentRef[] | undefined;
  readonly artwork?: readonly ArtworkRef[] | undefined;
  /** The new picture when the room's logo changes. Null removes the logo. Only on the control channel. */
  readonly roomLogo?: StillImage | null | undefined;
  /** The person for whom an agent speaks. They are proven, or only claimed by the agent. */
  readonly owner?: AgentOwnerAttestation | undefined;
  readonly ownerClaim?: AgentOwnerAttestation | undefined;
  readonly reply?: MessageRef | undefined;
  /** The message that began the thread. */
  readonly thread?: MessageRef | undefined;
  /** The id of the sender's own message that this one corrects. */
  readonly replaces?: string | undefined;
  /** The id of the sender's own message that this one retracts. */
  readonly retracts?: string | undefined;
  /** Keys, or "everyone". */
  readonly mentions?: readonly string[] | undefined;
  readonly invite?: ChatInvite | undefined;
  /** A signed step of an assignment, which `lib/assignments` checks. Only on the channel for assignments. */
  readonly assignment?: NostrEvent | undefined;
  /** Only on the channel of the room's board. */
  readonly board?: BoardChunk | undefined;
  /** How the message reached this device. Never sent, and absent until a relay has delivered the message. */
  readonly lane?: 'public' | 'sheltered' | undefined;
  /** The `d` tag under which the message came, which identifies the room's key. Never sent either. */
  readonly stream?: string | undefined;
};

export const ASSIGNMENTS_CHANNEL = 'assignments';

/** A message has at most one of these fields, because each says what it is about. */
export const SUBJECTS = ['reaction', 'replaces', 'retracts', 'invite', 'roomLogo'] as const;

/** Whether a message has its own text, and does not only refer to another one. */
export const isPlainMessage = ({ reaction, replaces, retracts, invite }: ChatMessage): boolean =>
  !reaction && replaces === undefined && retracts === undefined && !invite;

/** In UTF-16 code units, as text fields count. */
export const MAX_TEXT_LENGTH = 2000;
const MAX_LINK_LENGTH = 8192;

/** The text of a retraction. */
export const RETRACTED = 'Retracted a message';
/** What newcomers read in place of a message whose correction they cannot read. */
export const CORRECTED_LATER = 'This message was corrected later.';

export const messageKey = ({ participant, messageId }: MessageRef): string =>
  `${participant.toLowerCase()}:${messageId}`;

export const refOf = ({ id, participant }: Pick<ChatMessage, 'id' | 'participant'>): MessageRef => ({
  messageId: id,
  participant,
});

/** The order in which every reader sees a conversation. */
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
