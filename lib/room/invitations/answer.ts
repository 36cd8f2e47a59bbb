import { conversationKey, encryptNip44, openNip44Object } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { isTimely } from '../epochs/epoch-fields.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

/** Grants and declines look the same from outside, so that a relay cannot tell who was admitted. */
export type AnswerParts = {
  readonly invitation: RoomInvitation;
  /** The inviter's key, or that of a device at the end of a delegation. */
  readonly responderSk: Uint8Array;
  /** The device that asked. */
  readonly requester: string;
  readonly now: Seconds;
};

/** The request with which a device compares the answers. */
export type AskedRequest = {
  readonly invitation: RoomInvitation;
  readonly requesterSk: Uint8Array;
  /** The id of the request. */
  readonly request: string;
  readonly now: Seconds;
};

export function sealAnswer(body: object, { invitation, responderSk, requester, now }: AnswerParts): NostrEvent {
  const tags = [
    ['d', deriveInvitationId(invitation)],
    ['p', requester],
  ];
  const content = encryptNip44(JSON.stringify(body), conversationKey(responderSk, requester));
  return signEvent({ kind: KINDS.INVITATION_GRANT, created_at: now, tags, content }, responderSk);
}

/** Opens an answer that anybody may have written. The caller checks by its body whether the writer may answer. */
export function openAnswer(event: NostrEvent, asked: AskedRequest): Readonly<Record<string, unknown>> | null {
  const { invitation, requesterSk, request, now } = asked;
  if (event.kind !== KINDS.INVITATION_GRANT || !isTimely(event, now)) return null;
  if (!isOnlyTag(event, 'd', deriveInvitationId(invitation))) return null;
  if (!isOnlyTag(event, 'p', publicKeyOf(requesterSk)) || !verifyEventUncached(event)) return null;
  const body = openNip44Object(event.content, conversationKey(requesterSk, event.pubkey));
  return typeof body?.request === 'string' && hexEquals(body.request, request) ? body : null;
}

function isOnlyTag({ tags }: NostrEvent, name: string, value: string): boolean {
  const [tag, ...further] = tags.filter((each) => each[0] === name);
  return further.length === 0 && tag?.[1] !== undefined && hexEquals(tag[1], value);
}
