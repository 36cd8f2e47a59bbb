import { hasExactly, isHexKey, isWholeNumber, readHexKey } from '../../check.ts';
import { utf8, wipe } from '../../crypto/bytes.ts';
import { conversationKey, encryptNip44, openNip44Object } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { isSameTags, type NostrEvent, readEvent, signEvent, tagValue } from '../../nostr/event.ts';
import {
  deriveInvitationId,
  deriveInvitationRequestKey,
  type EpochInvitation,
  KINDS,
  parseEpochInvitationLink,
  verifyEventUncached,
} from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { isBoardId } from '../encoding/scope.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';

/**
 * The part of a link for asking that relays hold in place of a welcome. A person asks with it to be let onto the board, and its keeper
 * answers. Relays keep neither question nor answer. All times are whole seconds.
 */
export type ApprovalDescriptor = {
  readonly boardId: string;
  /** The id of the board's first epoch. */
  readonly roomId: string;
  /** When the board was made. */
  readonly created: number;
};

export type ApprovalRequest = {
  readonly event: NostrEvent;
  /** The person's credential for their device. */
  readonly credential: NostrEvent;
  readonly person: string;
  readonly device: string;
  /** The id of an earlier request that this one takes back. */
  readonly cancel?: string;
};

export type ApprovalAnswer =
  | { readonly status: 'declined' }
  | {
      readonly status: 'approved';
      /** The welcome, which opens the board's present key with `link`. */
      readonly welcome: NostrEvent;
      /** The record that lists the new member. */
      readonly recordId: string;
      readonly link: string;
    };

/** The keeper's answer to an asker, who has still to check the welcome. */
export type ApprovalReply = { readonly requestId: string } & (
  | Extract<ApprovalAnswer, { status: 'declined' }>
  | (Omit<Extract<ApprovalAnswer, { status: 'approved' }>, 'welcome'> & { readonly welcome: unknown })
);

const LONGEST_QUESTION = 8192;
const LONGEST_REPLY = 16_384;
const REQUEST_SECONDS = 30 * 24 * 60 * 60;

const DESCRIPTOR_FIELDS = ['v', 'plosket', 'boardId', 'roomId', 'created'];
const REQUEST_FIELDS = ['v', 'device', 'participant', 'credential'];
const DECLINED_FIELDS = ['v', 'plosket', 'status', 'requestId'];
const APPROVED_FIELDS = [...DECLINED_FIELDS, 'welcome', 'recordId', 'link'];

export function encodeApprovalDescriptor(parts: {
  readonly invitation: EpochInvitation;
  readonly authoritySecretKey: Uint8Array;
  readonly descriptor: ApprovalDescriptor;
  readonly at: number;
}): NostrEvent {
  const { invitation, authoritySecretKey, descriptor, at } = parts;
  const { boardId, roomId, created } = descriptor;
  const body = { v: 1, plosket: 'request', boardId, roomId, created };
  const content = seal(body, deriveInvitationRequestKey(invitation));
  const unsigned = { kind: KINDS.GROUP_INVITATION, created_at: at, tags: descriptorTags(invitation), content };
  const event = signEvent(unsigned, authoritySecretKey);
  if (!decodeApprovalDescriptor(event, invitation, at)) throw new Error('Invalid request descriptor');
  return event;
}

export function decodeApprovalDescriptor(
  value: unknown,
  invitation: EpochInvitation,
  now: number,
): ApprovalDescriptor | null {
  const event = readSigned(value, {
    kind: KINDS.GROUP_INVITATION,
    author: invitation.inviter,
    tags: descriptorTags(invitation),
    longest: LONGEST_QUESTION,
    now,
  });
  const body = event && open(event, deriveInvitationRequestKey(invitation));
  if (!body || !hasExactly(body, DESCRIPTOR_FIELDS) || body.v !== 1 || body.plosket !== 'request') return null;
  const { boardId, roomId, created } = body;
  if (!isBoardId(boardId) || !isHexKey(roomId)) return null;
  if (!isWholeNumber(created) || created < 0 || isAhead(created, now)) return null;
  return { boardId, roomId, created };
}

export function encodeApprovalRequest(parts: {
  readonly invitation: EpochInvitation;
  readonly deviceSecretKey: Uint8Array;
  readonly credential: NostrEvent;
  readonly at: number;
  readonly cancel?: string | undefined;
}): NostrEvent {
  const { invitation, deviceSecretKey, credential, at, cancel } = parts;
  const device = publicKeyOf(deviceSecretKey);
  const isSound = personBehind(credential, device, cancel, at) && (cancel === undefined || isHexKey(cancel));
  if (!isSound) throw new Error('Invalid request credential');
  // the order of the keys is part of the format, and JSON leaves out what is undefined
  const body = { v: 1, device, participant: credential.pubkey, credential, cancel };
  const content = seal(body, deriveInvitationRequestKey(invitation));
  const unsigned = { kind: KINDS.INVITATION_REQUEST, created_at: at, tags: requestTags(invitation), content };
  return signEvent(unsigned, deviceSecretKey);
}

export function decodeApprovalRequest(
  value: unknown,
  invitation: EpochInvitation,
  now: number,
): ApprovalRequest | null {
  const event = readSigned(value, {
    kind: KINDS.INVITATION_REQUEST,
    tags: requestTags(invitation),
    longest: LONGEST_QUESTION,
    now,
  });
  if (!event || now - event.created_at > REQUEST_SECONDS) return null;
  const body = open(event, deriveInvitationRequestKey(invitation));
  if (body?.v !== 1 || readHexKey(body.device) !== event.pubkey) return null;
  const { cancel } = body;
  if (!hasExactly(body, cancel === undefined ? REQUEST_FIELDS : [...REQUEST_FIELDS, 'cancel'])) return null;
  if (cancel !== undefined && !isHexKey(cancel)) return null;
  const credential = readEvent(body.credential);
  const person = credential && personBehind(credential, event.pubkey, cancel, event.created_at);
  if (!person || readHexKey(body.participant) !== person) return null;
  return { event, credential, person, device: event.pubkey, ...(cancel && { cancel }) };
}

export function encodeApprovalReply(parts: {
  readonly invitation: EpochInvitation;
  readonly authoritySecretKey: Uint8Array;
  readonly request: ApprovalRequest;
  readonly answer: ApprovalAnswer;
  readonly at: number;
}): NostrEvent {
  const { invitation, authoritySecretKey, request, answer, at } = parts;
  if (publicKeyOf(authoritySecretKey) !== invitation.inviter) throw new Error('Reply identity changed');
  const { device, event } = request;
  const given =
    answer.status === 'approved' ? { welcome: answer.welcome, recordId: answer.recordId, link: answer.link } : {};
  const body = { v: 1, plosket: 'approval', status: answer.status, requestId: event.id, ...given };
  const content = seal(body, conversationKey(authoritySecretKey, device));
  const tags = replyTags(invitation, device, event.id);
  return signEvent({ kind: KINDS.INVITATION_GRANT, created_at: at, tags, content }, authoritySecretKey);
}

/** Reads the keeper's answer. A request is signed anew each time that it goes out, and an answer to any of them counts. */
export function decodeApprovalReply(
  value: unknown,
  asked: {
    readonly invitation: EpochInvitation;
    readonly deviceSecretKey: Uint8Array;
    readonly requestIds: readonly string[];
    readonly now: number;
  },
): ApprovalReply | null {
  const { invitation, deviceSecretKey, requestIds, now } = asked;
  const sent = readEvent(value);
  const requestId = sent && tagValue(sent, 'e');
  if (!requestId || !requestIds.includes(requestId)) return null;
  const event = readSigned(sent, {
    kind: KINDS.INVITATION_GRANT,
    author: invitation.inviter,
    tags: replyTags(invitation, publicKeyOf(deviceSecretKey), requestId),
    longest: LONGEST_REPLY,
    now,
  });
  const body = event && open(event, conversationKey(deviceSecretKey, event.pubkey));
  if (body?.v !== 1 || body.plosket !== 'approval' || body.requestId !== requestId) return null;
  const { status, welcome, recordId, link } = body;
  if (status === 'declined') return hasExactly(body, DECLINED_FIELDS) ? { status, requestId } : null;
  if (status !== 'approved' || !hasExactly(body, APPROVED_FIELDS) || !isHexKey(recordId)) return null;
  if (typeof link !== 'string' || inviterOf(link) !== invitation.inviter) return null;
  return { status, requestId, welcome, recordId, link };
}

type Terms = {
  readonly kind: number;
  readonly author?: string;
  readonly tags: NostrEvent['tags'];
  /** The most bytes that the whole event may have. */
  readonly longest: number;
  readonly now: number;
};

/** Reads a signed message. The most expensive check comes last, as anyone with the link can send. */
function readSigned(value: unknown, { kind, author, tags, longest, now }: Terms): NostrEvent | null {
  const event = readEvent(value);
  if (event?.kind !== kind || (author !== undefined && event.pubkey !== author)) return null;
  if (isAhead(event.created_at, now) || !isSameTags(event.tags, tags)) return null;
  return utf8(JSON.stringify(event)).length <= longest && verifyEventUncached(event) ? event : null;
}

const descriptorTags = (invitation: EpochInvitation) => [['d', deriveInvitationId(invitation)]];

const requestTags = (invitation: EpochInvitation) => [...descriptorTags(invitation), ['p', invitation.inviter]];

const replyTags = (invitation: EpochInvitation, device: string, requestId: string) => [
  ...descriptorTags(invitation),
  ['p', device],
  ['e', requestId],
];

/** The person who vouched for the device. A request can still be taken back when that credential has run out. */
function personBehind(credential: NostrEvent, device: string, cancel: unknown, at: number): string | null {
  const now = cancel === undefined ? at : credential.created_at;
  const checked = verifyPersonCredential(credential, { identity: credential.pubkey, now });
  return checked.ok && checked.device === device ? checked.participant : null;
}

function inviterOf(link: string): string | null {
  try {
    return parseEpochInvitationLink(link).invitation.inviter;
  } catch {
    return null;
  }
}

/** Seals a message, and wipes the key. */
function seal(body: object, key: Uint8Array): string {
  try {
    return encryptNip44(JSON.stringify(body), key);
  } finally {
    wipe(key);
  }
}

/** Opens a message, and wipes the key. */
function open(event: NostrEvent, key: Uint8Array): Readonly<Record<string, unknown>> | null {
  const body = openNip44Object(event.content, key);
  wipe(key);
  return body;
}
