import { isMessageId } from '../check.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import {
  type ArtworkRef,
  type AttachmentRef,
  MAX_ATTACHMENTS,
  parseArtworkRef,
  parseAttachmentRef,
} from './attachments.ts';
import { MAX_MENTIONS, normaliseMentions } from './mentions.ts';
import {
  type ChatInvite,
  type ChatMessage,
  MAX_TEXT_LENGTH,
  parseChatInvite,
  parseMessageRef,
  type Reaction,
  refOf,
  SUBJECTS,
} from './message.ts';
import { parseReaction } from './reactions.ts';

export type MessageOptions = {
  readonly reaction?: Reaction | undefined;
  /** The id of the sender's own message that this one corrects. */
  readonly replaces?: string | undefined;
  /** The id of the sender's own message that this one retracts. */
  readonly retracts?: string | undefined;
  readonly invite?: ChatInvite | undefined;
  /** The picture for the logo operation in the text. */
  readonly roomLogo?: ChatMessage['roomLogo'];
  readonly replyTo?: Pick<ChatMessage, 'id' | 'participant' | 'thread' | 'reply'> | undefined;
  readonly mentions?: readonly string[] | undefined;
  readonly attachments?: readonly AttachmentRef[] | undefined;
  readonly artwork?: readonly ArtworkRef[] | undefined;
  /** Makes the message a line in the transcript of this person's speech. */
  readonly transcriptOf?: string | undefined;
  readonly directive?: boolean | undefined;
};

/** The sender and the time of a message. */
export type Sender = Pick<ChatMessage, 'id' | 'participant' | 'device' | 'sentAt' | 'sentAtMs' | 'name' | 'owner'> & {
  readonly credential: NostrEvent;
  readonly proof?: RozudovProof | undefined;
};

/** Throws the sentence that says what is wrong. */
export function composeMessage(text: string, options: MessageOptions, sender: Sender): ChatMessage {
  if (!text) throw new Error('chat message is empty');
  if (text.length > MAX_TEXT_LENGTH) throw new Error(`chat message exceeds ${MAX_TEXT_LENGTH} characters`);
  checkSubject(options);
  const { reaction, replaces, retracts, invite, roomLogo, replyTo, transcriptOf, directive } = options;
  return {
    ...sender,
    text,
    kind: transcriptOf ? 'transcript' : directive ? 'directive' : undefined,
    speaker: transcriptOf,
    reaction,
    replaces,
    retracts,
    invite,
    roomLogo,
    ...(replyTo && answerTo(replyTo)),
    mentions: checkMentions(options.mentions),
    attachments: checkList(options.attachments, parseAttachmentRef, {
      tooMany: `a message carries at most ${MAX_ATTACHMENTS} attachments`,
      malformed: 'attachment is not a Pellowick share',
    }),
    artwork: checkList(options.artwork, parseArtworkRef, {
      tooMany: `a message carries at most ${MAX_ATTACHMENTS} artwork references`,
      malformed: 'artwork is not a catalogue reference',
    }),
  };
}

/** The options that repeat a message. Null for an invitation or a logo, which are sent only once. */
export function messageSendOptions(message: ChatMessage): MessageOptions | null {
  const { reaction, replaces, retracts, invite, roomLogo, reply, thread, kind, speaker, mentions } = message;
  if (invite || roomLogo !== undefined) return null;
  return {
    reaction,
    replaces,
    retracts,
    mentions,
    replyTo: reply && { id: reply.messageId, participant: reply.participant, thread },
    attachments: message.attachments,
    artwork: message.artwork,
    transcriptOf: kind === 'transcript' ? speaker : undefined,
    directive: kind === 'directive',
  };
}

function checkSubject(options: MessageOptions): void {
  const { reaction, replaces, retracts, invite, replyTo, mentions, attachments, artwork } = options;
  const isSpecial = Boolean(options.transcriptOf || options.directive);
  const hasFiles = Boolean(attachments?.length || artwork?.length);
  const subjects = SUBJECTS.filter((subject) => options[subject] !== undefined).length;

  if (reaction && (!parseReaction(reaction) || isSpecial || hasFiles)) throw new Error('invalid reaction');
  if (subjects > 1) throw new Error('a message says one thing about another message, not two');
  if (subjects && replyTo) throw new Error('only a message can answer another');
  if (replaces !== undefined) {
    if (isSpecial) throw new Error('an edit keeps the kind of the message it replaces');
    if (!isMessageId(replaces)) throw new Error('an edit must name the message it replaces');
  } else if (subjects && (mentions?.length || hasFiles || isSpecial)) {
    throw new Error('a reaction, a retraction or an invitation carries nothing else');
  }
  if (retracts !== undefined && !isMessageId(retracts)) {
    throw new Error('a retraction must name the message it retracts');
  }
  if (invite && !parseChatInvite(invite)) throw new Error('invalid invitation');
}

function answerTo(message: NonNullable<MessageOptions['replyTo']>): Pick<ChatMessage, 'reply' | 'thread'> {
  const reply = parseMessageRef(refOf(message));
  if (!reply) throw new Error('a reply must name the message it answers');
  return { reply, thread: message.thread ?? message.reply ?? reply };
}

function checkMentions(mentions: readonly string[] = []): readonly string[] | undefined {
  if (mentions.length > MAX_MENTIONS) throw new Error(`a message names at most ${MAX_MENTIONS} participants`);
  const named = normaliseMentions(mentions);
  return named.length ? named : undefined;
}

function checkList<T>(
  items: readonly T[] = [],
  parse: (item: unknown) => T | null,
  errors: { readonly tooMany: string; readonly malformed: string },
): readonly T[] | undefined {
  if (items.length > MAX_ATTACHMENTS) throw new Error(errors.tooMany);
  const parsed = items.map(parse).filter((item) => item !== null);
  if (parsed.length < items.length) throw new Error(errors.malformed);
  return parsed.length ? parsed : undefined;
}
