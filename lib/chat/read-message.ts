import { isMessageId, isRecord, isWholeNumber, readHexKey } from '../check.ts';
import { readEvent } from '../nostr/event.ts';
import type { RozudovProof } from '../room/access/room-policy.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import { readOwnership } from '../room/wire/roster-entry.ts';
import { MAX_ATTACHMENTS, parseArtworkRef, parseAttachmentRef } from './attachments.ts';
import { BOARD_CHANNEL, readBoardChunk } from './board-chunks.ts';
import { logoOfMessage } from './logo-image.ts';
import { MAX_MENTIONS, normaliseMentions } from './mentions.ts';
import {
  ASSIGNMENTS_CHANNEL,
  type ChatMessage,
  MAX_TEXT_LENGTH,
  parseChatInvite,
  parseMessageRef,
  SUBJECTS,
} from './message.ts';
import { parseReaction } from './reactions.ts';

const PAYLOADS = [...SUBJECTS, 'assignment', 'board'] as const;
const BESIDE_TEXT = ['kind', 'attachments', 'artwork', 'reply', 'thread', 'mentions'];
/** A correction changes neither these fields nor the place of a message. */
const KEPT_BY_EDIT = ['kind', 'reply', 'thread'];

/**
 * The message inside an event, without malformed fields that are not needed. `parseChatEvent` checks who may have sent it. The
 * fields are in the order in which they are written.
 */
export function readMessage(value: unknown, channel?: string): ChatMessage | null {
  if (!isRecord(value) || !saysOneThing(value)) return null;
  const { id, text, sentAt, sentAtMs } = value;
  const participant = readHexKey(value.participant);
  const device = readHexKey(value.device);
  const credential = readEvent(value.credential);
  if (!isMessageId(id) || !participant || !device || !credential) return null;
  if (typeof text !== 'string' || !text || text.length > MAX_TEXT_LENGTH || !isWholeNumber(sentAt)) return null;

  const reaction = ifPresent(value.reaction, parseReaction);
  const replaces = ifPresent(value.replaces, readMessageId);
  const retracts = ifPresent(value.retracts, readMessageId);
  const invite = ifPresent(value.invite, parseChatInvite);
  const attachments = readList(value.attachments, MAX_ATTACHMENTS, (items) =>
    items.flatMap(orNone(parseAttachmentRef)),
  );
  const artwork = readList(value.artwork, MAX_ATTACHMENTS, (items) => items.flatMap(orNone(parseArtworkRef)));
  const mentions = readList(value.mentions, MAX_MENTIONS, normaliseMentions);
  const assignment = ifPresent(value.assignment, channel === ASSIGNMENTS_CHANNEL ? readEvent : () => null);
  // senders may only pass on their own signed steps
  if (assignment === null || (assignment && assignment.pubkey !== participant)) return null;
  const board = ifPresent(value.board, channel === BOARD_CHANNEL ? readBoardChunk : () => null);
  const roomLogo = value.roomLogo === undefined ? undefined : logoOfMessage(text, value.roomLogo, channel);
  if (value.roomLogo !== undefined && roomLogo === undefined) return null;
  if (board === null || reaction === null || replaces === null || retracts === null || invite === null) return null;
  if (attachments === null || artwork === null || mentions === null) return null;

  const kind = value.kind === 'transcript' || value.kind === 'directive' ? value.kind : undefined;
  return {
    id,
    participant,
    device,
    credential,
    proof: isProof(value.proof) ? value.proof : undefined,
    name: sanitiseDisplayName(value.name) ?? undefined,
    kind,
    speaker: (kind === 'transcript' && readHexKey(value.speaker)) || undefined,
    text,
    sentAt,
    sentAtMs: isWholeNumber(sentAtMs) && Math.floor(sentAtMs / 1000) === sentAt ? sentAtMs : undefined,
    reaction,
    attachments,
    artwork,
    roomLogo,
    ...readOwnership(value, participant, sentAt),
    reply: parseMessageRef(value.reply) ?? undefined,
    thread: parseMessageRef(value.thread) ?? undefined,
    replaces,
    retracts,
    mentions,
    invite,
    assignment,
    board,
  };
}

function saysOneThing(value: Readonly<Record<string, unknown>>): boolean {
  const has = (field: string) => value[field] !== undefined;
  const subjects = PAYLOADS.filter(has).length;
  if (subjects > 1) return false;
  if (subjects === 0) return true;
  return !(has('replaces') ? KEPT_BY_EDIT : BESIDE_TEXT).some(has);
}

/** Undefined when the field is absent, null when it is malformed. */
const ifPresent = <T>(value: unknown, read: (value: unknown) => T | null): T | null | undefined =>
  value === undefined ? undefined : read(value);

/** Undefined when the list is absent or empty, null when it is too long. */
function readList<T>(
  value: unknown,
  longest: number,
  read: (items: readonly unknown[]) => readonly T[],
): readonly T[] | null | undefined {
  if (!Array.isArray(value)) return undefined;
  if (value.length > longest) return null;
  const items = read(value);
  return items.length ? items : undefined;
}

const orNone =
  <T>(read: (value: unknown) => T | null) =>
  (value: unknown): T[] => {
    const item = read(value);
    return item === null ? [] : [item];
  };

const readMessageId = (value: unknown): string | null => (isMessageId(value) ? value : null);

const PROOF_TEXTS = ['tier', 'participant', 'issuer', 'room', 'nonce', 'sig'];
const isProof = (value: unknown): value is RozudovProof =>
  isRecord(value) && PROOF_TEXTS.every((field) => typeof value[field] === 'string') && isWholeNumber(value.expiresAt);
