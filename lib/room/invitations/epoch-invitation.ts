import { hasOnly, isHexKey, isRecord } from '../../check.ts';
import { randomBytes, toBase64url } from '../../crypto/bytes.ts';
import { hkdfSha256 } from '../../crypto/hash.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import { isSameTags, type NostrEvent, readEvent, signEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { readSecret } from '../epochs/epoch-fields.ts';
import { KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';
import { deriveRoom, isEpoch } from '../room-keys.ts';
import { type AppObject, checkAppObject } from './app-object.ts';
import { BEARER_BYTES, type RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { encodeInvitationRetirement } from './retirement.ts';

/**
 * Admits people to a room that has changed its key: it gives them the present key, and no earlier messages. The room's
 * authority itself invites, with one welcome on the relays for each invitation. Boards are entered in this way.
 */
export type EpochInvitation = RoomInvitation & { readonly v: typeof VERSION; readonly persistent: false };

export type EpochSecret = { readonly epoch: number; readonly secret: Uint8Array };

/** The contents of a welcome. */
export type EpochWelcome = {
  readonly roomId: string;
  readonly authority: string;
  readonly current: EpochSecret;
  readonly app?: AppObject;
};

export type WelcomeParts = {
  readonly authoritySk: Uint8Array;
  readonly roomId: string;
  readonly current: EpochSecret;
  readonly now: Seconds;
  readonly app?: AppObject | undefined;
};

const VERSION = 4;
const SECRET_BYTES = 32;
const LONGEST_WELCOME = 4096;
const WELCOME_FIELDS = ['v', 'room', 'epoch', 'secret', 'app'];

/** The only function that makes an `EpochInvitation`, so that its holder need not check it again. */
export function epochInvitation(bearer: Uint8Array, inviter: string): EpochInvitation {
  if (bearer.length !== BEARER_BYTES || !isHexKey(inviter)) throw new Error('invalid epoch invitation');
  return { v: VERSION, bearer, inviter, persistent: false };
}

/** The key that opens the welcome. */
export const deriveEpochInvitationKey = ({ bearer }: EpochInvitation): Uint8Array =>
  hkdfSha256(bearer, LABELS.epochInvitationKey);

/** The secret of epoch 0 is the room's own, from which its id is derived. Those of later epochs are random. */
export const isEpochOfRoom = ({ epoch, secret }: EpochSecret, roomId: string): boolean =>
  epoch > 0 || deriveRoom(secret).roomId === roomId;

/** A new invitation with its welcome, and the event that ends the one it replaces. The caller publishes them. */
export function prepareEpochInvitation(parts: WelcomeParts & { readonly previous?: EpochInvitation | undefined }): {
  readonly invitation: EpochInvitation;
  readonly welcome: NostrEvent;
  readonly retirement?: NostrEvent;
} {
  const { authoritySk, now, previous } = parts;
  if (authoritySk.length !== SECRET_BYTES) throw new Error('invalid authority key');
  const authority = publicKeyOf(authoritySk);
  if (previous && previous.inviter !== authority) throw new Error('previous invitation has another authority');

  const invitation = epochInvitation(randomBytes(BEARER_BYTES), authority);
  const welcome = encodeEpochInvitation({ ...parts, invitation });
  if (!previous) return { invitation, welcome };
  const retirement = encodeInvitationRetirement({ invitation: previous, inviterSk: authoritySk, now });
  return { invitation, welcome, retirement };
}

export function encodeEpochInvitation(parts: WelcomeParts & { readonly invitation: EpochInvitation }): NostrEvent {
  const { invitation, authoritySk, roomId, current, now, app } = parts;
  if (authoritySk.length !== SECRET_BYTES || publicKeyOf(authoritySk) !== invitation.inviter) {
    throw new Error('authority key does not match invitation');
  }
  if (!isHexKey(roomId)) throw new Error('invalid room id');
  if (!isEpoch(current.epoch) || current.secret.length !== SECRET_BYTES) throw new Error('invalid current epoch');
  if (!isEpochOfRoom(current, roomId)) throw new Error('epoch zero secret does not bind room id');
  if (!Number.isSafeInteger(now) || now < 0) throw new Error('invalid invitation time');
  // the order of the fields is part of the format, and JSON leaves out undefined ones
  const body = {
    v: VERSION,
    room: roomId,
    epoch: current.epoch,
    secret: toBase64url(current.secret),
    app: app === undefined ? undefined : checkAppObject(app),
  };
  const content = encryptNip44(JSON.stringify(body), deriveEpochInvitationKey(invitation));
  return signEvent({ kind: KINDS.GROUP_INVITATION, created_at: now, tags: tagsOf(invitation), content }, authoritySk);
}

export function decodeEpochInvitation(value: unknown, invitation: EpochInvitation): EpochWelcome | null {
  const event = readEvent(value);
  if (event?.kind !== KINDS.GROUP_INVITATION || event.pubkey !== invitation.inviter) return null;
  if (event.created_at < 0 || event.content.length > LONGEST_WELCOME) return null;
  if (!isSameTags(event.tags, tagsOf(invitation)) || !verifyEventUncached(event)) return null;
  try {
    return readBody(JSON.parse(decryptNip44(event.content, deriveEpochInvitationKey(invitation))), invitation.inviter);
  } catch {
    return null; // it was sealed with another key, is not JSON, or has an application's object that is too large
  }
}

function readBody(body: unknown, authority: string): EpochWelcome | null {
  if (!isRecord(body) || !hasOnly(body, WELCOME_FIELDS) || body.v !== VERSION) return null;
  const { room: roomId, epoch, app } = body;
  const secret = readSecret(body.secret);
  if (!isHexKey(roomId) || !isEpoch(epoch) || !secret || !isEpochOfRoom({ epoch, secret }, roomId)) return null;
  const welcome = { roomId, authority, current: { epoch, secret } };
  return app === undefined ? welcome : { ...welcome, app: checkAppObject(app) };
}

const tagsOf = (invitation: EpochInvitation) => [['d', deriveInvitationId(invitation)]];
