/*
 * Writes and reads the signed event that carries a room's secret and settings to the holders of a
 * group link. Writing puts the fields into JSON, encrypts them with a key derived from the
 * invitation and signs the result as the inviter. Reading checks from the outside in: kind and
 * author, `d` tag, signature, and then the decrypted fields. The writer throws on settings it
 * cannot accept, while the reader returns null for an event it refuses.
 */
import { isPositiveInteger, isRecord } from '../../check.ts';
import { fromBase64url, toBase64url, utf8 } from '../../crypto/bytes.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { capExpirationTag, checkRoomEnd } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom } from '../room-keys.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveGroupInvitationKey, deriveInvitationId } from './invitation-keys.ts';
import { checkRoomRelays, checkStorageNodes, isRoomRelayList, isStorageNodeList } from './relay-and-storage-lists.ts';

/**
 * The event that admits people while no member is online: the room's secret and its lasting settings, sealed for the holders of
 * the link.
 */
export type GroupInvitation = {
  readonly secret: Uint8Array;
  /**
   * Null when the room has no end. The JSON then has no `ends` at all.
   */
  readonly endsAt: Seconds | null;
  /** The members' devices delete the room when it ends. */
  readonly destruct: boolean;
  readonly relays: readonly string[] | null;
  readonly storage: readonly string[] | null;
};

/**
 * Of the invitation's own fields only the secret is required. A setting that is left out counts as
 * null or false.
 */
export type GroupInvitationParts = Pick<GroupInvitation, 'secret'> &
  Partial<GroupInvitation> & {
    readonly invitation: RoomInvitation;
    readonly inviterSk: Uint8Array;
    /**
     * Becomes the event's date, and the end of the room is checked against it.
     */
    readonly now: Seconds;
  };

const VERSION = 3;
/**
 * Limits the whole signed event as JSON in UTF-8, not just its content.
 */
const STRICT_READER_BYTES = 16_384;

export function encodePersistentInvitation(parts: GroupInvitationParts): NostrEvent {
  const { invitation, inviterSk, now, secret, endsAt = null, destruct = false, relays = null, storage = null } = parts;
  // Readers compare the author with the link's inviter, so they would refuse an event signed with
  // another key.
  if (publicKeyOf(inviterSk) !== invitation.inviter) {
    throw new Error('only the inviter can publish a group invitation');
  }
  if (endsAt !== null) checkRoomEnd(endsAt, now);
  // the order of the fields is part of the format, and JSON leaves out undefined ones
  const body = {
    v: VERSION,
    room: deriveRoom(secret).roomId,
    secret: toBase64url(secret),
    ends: endsAt ?? undefined,
    destruct: destruct || undefined,
    relays: relays ? checkRoomRelays(relays) : undefined,
    storage: storage ? checkStorageNodes(storage) : undefined,
  };
  const content = encryptNip44(JSON.stringify(body), deriveGroupInvitationKey(invitation));
  const tags = capExpirationTag([['d', deriveInvitationId(invitation)]], endsAt ?? undefined);
  const event = signEvent({ kind: KINDS.GROUP_INVITATION, created_at: now, tags, content }, inviterSk);
  // Measured last, because encryption, tags and signature all add to the size of the settings.
  const size = utf8(JSON.stringify(event)).length;
  if (size > STRICT_READER_BYTES) {
    const limit = `over the ${STRICT_READER_BYTES} a strict reader accepts`;
    throw new Error(`the group invitation is ${size} bytes, ${limit}; use fewer or shorter relays or storage nodes`);
  }
  return event;
}

export function decodePersistentInvitation(event: NostrEvent, invitation: RoomInvitation): GroupInvitation | null {
  if (event.kind !== KINDS.GROUP_INVITATION || event.pubkey !== invitation.inviter) return null;
  // A second `d` tag ends up in `otherIds` and is refused, even if it repeats the right id.
  const [id, ...otherIds] = tagValues(event, 'd');
  if (id !== deriveInvitationId(invitation) || otherIds.length > 0 || !verifyEventUncached(event)) return null;
  // Content that cannot be decrypted or parsed counts as no invitation, so the error does not
  // reach the caller.
  try {
    return readBody(JSON.parse(decryptNip44(event.content, deriveGroupInvitationKey(invitation))), event);
  } catch {
    return null;
  }
}

function readBody(body: unknown, event: NostrEvent): GroupInvitation | null {
  if (!isRecord(body) || body.v !== VERSION || typeof body.secret !== 'string') return null;
  const { ends, destruct, relays, storage } = body;
  const secret = fromBase64url(body.secret);
  // The id is computed again from the secret, so a body whose secret and room do not belong
  // together is refused.
  if (deriveRoom(secret).roomId !== body.room) return null;
  if (ends !== undefined && !isPositiveInteger(ends)) return null;
  // relays forget the event at this time, so it must equal the room's own end
  const expirations = tagValues(event, 'expiration');
  // Without `ends`, the tag is compared with the text "undefined", so a tag with a time is
  // refused. An event without the tag passes.
  if (expirations.length > 1 || expirations.some((value) => value !== String(ends))) return null;
  // The writer leaves the field out instead of writing false, so false is refused here.
  if (destruct !== undefined && destruct !== true) return null;
  if (relays !== undefined && !isRoomRelayList(relays)) return null;
  if (storage !== undefined && !isStorageNodeList(storage)) return null;
  return {
    secret,
    endsAt: ends ?? null,
    destruct: destruct ?? false,
    relays: relays ?? null,
    storage: storage ?? null,
  };
}

/**
 * A tag without a value gives undefined and still counts when duplicates are looked for.
 */
const tagValues = ({ tags }: NostrEvent, name: string) => tags.filter((tag) => tag[0] === name).map((tag) => tag[1]);
