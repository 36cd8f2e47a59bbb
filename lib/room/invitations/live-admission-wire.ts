/*
 * Builds the request by which a device asks for live admission to a room, and checks the encrypted
 * answer and the descriptor text that names a link's room. openLiveGrant needs the same request
 * event and secret key that the question used, because the tags, time limits and decryption depend
 * on them. Received JSON is accepted only if writing the expected object again gives the identical
 * text, so added fields, another order or other spacing lead to null.
 */
import { isHexKey, isRecord } from '../../check.ts';
import { fromBase64url, fromUtf8 } from '../../crypto/bytes.ts';
import { hkdfSha256 } from '../../crypto/hash.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { isSameTags, type NostrEvent, readEvent, signEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { isWithinBounds } from '../asking/event-bounds.ts';
import { KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';
import { deriveRoom, isEpoch } from '../room-keys.ts';
import { decodePersistentInvitation, type GroupInvitation } from './group-invitation.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';

export type LiveAdmission = {
  readonly admission: GroupInvitation;
  /** The room's epoch when its owner answered. */
  readonly epochHint: number;
  /**
   * The id of the request event, which the body of the answer has to repeat.
   */
  readonly requestId: string;
  /** The room's authority must have confirmed the device by this time. */
  readonly expiresAt: Seconds;
};

/** How long a request is valid. */
export const LIVE_SECONDS = 90;
export const LONGEST_LIVE_ANSWER = 16_384;
/**
 * Limits the group invitation inside an answer, apart from the limit on the answer itself.
 */
const LONGEST_INVITATION = 6144;
const GRANT_SECONDS = 30;
const CLOCKS_APART_SECONDS = 5;
const PROFILE = 'persistent-live';

export function encodeLiveRequest(
  invitation: RoomInvitation,
  { roomId, requesterSk, now }: { readonly roomId: string; readonly requesterSk: Uint8Array; readonly now: Seconds },
): NostrEvent {
  const body = { v: 1, profile: PROFILE, room: roomId, requester: publicKeyOf(requesterSk) };
  const tags = [
    ['d', deriveInvitationId(invitation)],
    ['p', invitation.inviter],
    ['expiration', String(now + LIVE_SECONDS)],
  ];
  // The bearer is all that this key needs besides the label, so every holder of the link can read
  // the request.
  const key = hkdfSha256(invitation.bearer, LABELS.liveAdmissionRequestKey);
  const content = encryptNip44(JSON.stringify(body), key);
  return signEvent({ kind: KINDS.INVITATION_REQUEST, created_at: now, tags, content }, requesterSk);
}

type LiveQuestion = {
  readonly request: NostrEvent;
  readonly roomId: string;
  readonly requesterSk: Uint8Array;
  readonly now: Seconds;
};

/** The answer must be exactly as the owner's program writes it. */
export function openLiveGrant(
  event: NostrEvent,
  invitation: RoomInvitation,
  { request, roomId, requesterSk, now }: LiveQuestion,
): LiveAdmission | null {
  const { created_at: at } = event;
  // The earlier limit wins. For a request at 1000, which ends at 1090, a grant at 1020 ends at
  // 1050, but one at 1075 ends at 1090 and not at 1105.
  const expiresAt = Math.min(request.created_at + LIVE_SECONDS, at + GRANT_SECONDS);
  // Built from what the requester knows and compared as a whole, so a grant for another key or
  // with another expiry is refused.
  const tags = [
    ['d', deriveInvitationId(invitation)],
    ['p', publicKeyOf(requesterSk)],
    ['expiration', String(expiresAt)],
  ];
  if (event.kind !== KINDS.INVITATION_GRANT || event.pubkey !== invitation.inviter) return null;
  // For a request at 1000, a grant dated 995 is still accepted and one dated 994 is not. A grant
  // that ends exactly now counts as expired.
  if (at < request.created_at - CLOCKS_APART_SECONDS || at > now + CLOCKS_APART_SECONDS || expiresAt <= now)
    return null;
  if (!isSameTags(event.tags, tags) || !verifyEventUncached(event)) return null;

  // The order matters: openExactly writes these fields first, then epoch and invitation, and
  // compares the text.
  const fixed = { v: 1, profile: PROFILE, request: request.id, room: roomId };
  const body = openExactly(() => decryptNip44(event.content, conversationKey(requesterSk, event.pubkey)), fixed);
  // The earlier of the two times is the limit, so the carried invitation can be at most 5 seconds
  // newer than the answer or than the present.
  const carried = body && readCarriedInvitation(body.invitation, Math.min(now, at));
  const admission = carried && decodePersistentInvitation(carried, invitation);
  // Deriving the room from the secret shows that the secret opens the room asked for. The room
  // field in the body is only a claim.
  if (!admission || !isEpoch(body?.epoch) || deriveRoom(admission.secret).roomId !== roomId) return null;
  if (admission.endsAt !== null && admission.endsAt <= now) return null;
  return { admission, epochHint: body.epoch, requestId: request.id, expiresAt };
}

/** The text must be exactly as this program would write it: the fixed fields, then these two, and nothing else. */
function openExactly(decrypt: () => string, fixed: object) {
  try {
    const text = decrypt();
    const { epoch, invitation } = JSON.parse(text) as { readonly epoch?: unknown; readonly invitation?: unknown };
    // JSON.stringify leaves out undefined values, so a text without an epoch or invitation can
    // still match here. The caller has to check both values.
    return JSON.stringify({ ...fixed, epoch, invitation }) === text ? { epoch, invitation } : null;
  } catch {
    return null;
  }
}

/**
 * The fields of a signed Nostr event: id, pubkey, created_at, kind, tags, content and sig.
 */
const EVENT_FIELDS = 7;

function readCarriedInvitation(value: unknown, latest: number): NostrEvent | null {
  const event = readEvent(value);
  if (!event || !isRecord(value) || Object.keys(value).length !== EVENT_FIELDS) return null;
  const isTooNew = event.created_at > latest + CLOCKS_APART_SECONDS;
  return isTooNew || !isWithinBounds(event, LONGEST_INVITATION) ? null : event;
}

const LONGEST_DESCRIPTOR = 512;

/** The id of the room to which a group link belongs, from the text that came with it. Null when that text is for another link. */
export function readLiveDescriptor(text: string, invitation: RoomInvitation): string | null {
  if (text.length > LONGEST_DESCRIPTOR || !invitation.persistent) return null;
  try {
    const json = fromUtf8(fromBase64url(text));
    const { room } = JSON.parse(json) as { readonly room?: unknown };
    const { inviter } = invitation;
    // Uses this link's own id and inviter, so a descriptor of another link gives a different text.
    // A missing room would be left out on both sides, which is why isHexKey must also agree.
    const whole = JSON.stringify({ v: 1, room, invitation: deriveInvitationId(invitation), inviter });
    return isHexKey(room) && json === whole ? room : null;
  } catch {
    return null;
  }
}
