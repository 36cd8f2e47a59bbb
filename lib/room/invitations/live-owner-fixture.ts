import { conversationKey, encryptNip44 } from '../../crypto/nip44.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom } from '../room-keys.ts';
import { encodePersistentInvitation } from './group-invitation.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

type LiveOwner = {
  readonly invitation: RoomInvitation;
  readonly inviterSk: Uint8Array;
  readonly secret: Uint8Array;
  readonly now: number;
};

export type LiveAnswer = {
  readonly lasts?: number;
  readonly body?: object;
  readonly write?: (body: object) => string;
};

/** The answer of a room's owner to a live request. */
export function answerLive(request: NostrEvent, owner: LiveOwner, answer: LiveAnswer = {}): NostrEvent {
  const { invitation, inviterSk, secret, now } = owner;
  const { lasts = 30, body = {}, write = JSON.stringify } = answer;
  const carried = encodePersistentInvitation({ invitation, inviterSk, secret, now });
  const fixed = { v: 1, profile: 'persistent-live', request: request.id, room: deriveRoom(secret).roomId };
  const text = write({ ...fixed, epoch: 4, invitation: carried, ...body });
  const tags = [
    ['d', deriveInvitationId(invitation)],
    ['p', request.pubkey],
    ['expiration', String(now + lasts)],
  ];
  const content = encryptNip44(text, conversationKey(inviterSk, request.pubkey));
  return signEvent({ kind: KINDS.INVITATION_GRANT, created_at: now, tags, content }, inviterSk);
}
