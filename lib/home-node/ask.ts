/*
 * Carries the admission exchange between a device and the holder of a room's authority key, in
 * both directions. The device wraps an ask and keeps its request id and expiry. The authority
 * opens the ask, and its answer is built from that same request event, read once more. The device
 * then holds the answer against the id and expiry it kept. Functions that make a message throw on
 * bad evidence, while those that read one return null.
 */
import { fromBase64url, randomBytes, toBase64url, wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NodeGrant } from '../node-grants/access-event.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { verifyDeviceCredential } from '../room/credentials/device-credential.ts';
import { KINDS } from '../room/kinds.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import { deriveRoom, isEpoch } from '../room/room-keys.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor } from './descriptor.ts';
import { readMemberGrant } from './member-grant.ts';
import { INVALID_EVIDENCE, isToken, readCanonical, readNodeEvent } from './node-event.ts';
import { LONGEST_WAIT_SECONDS, unwrapNodeMessage, wrapNodeMessage } from './wrap.ts';

/** A device asks a room's authority for admission. It gets the room's secret with a grant for the node, or a refusal. */

export type NodeAsk = {
  /** The answer names this id. */
  readonly id: string;
  readonly device: string;
  /** The person who has signed the device's `credential`. */
  readonly participant: string;
  readonly credential: NostrEvent;
  readonly name: string | null;
  readonly expiresAt: Seconds;
};

/**
 * The sender must keep `requestId` and `expiresAt` until the answer comes, because
 * `readNodeAnswer` compares the answer with both.
 */
export type SentAsk = { readonly event: NostrEvent; readonly requestId: string; readonly expiresAt: Seconds };

export type NodeAdmission = {
  readonly secret: Uint8Array;
  /** The epoch that the room had reached. */
  readonly epochHint: number;
  readonly grant: NodeGrant;
};

const ASK = 'quendle/v1/node-ask';
const ANSWER = 'quendle/v1/node-answer';
const ANSWER_SECONDS = 90;
const LONGEST_CREDENTIAL = 8192;
const ASK_FIELDS = ['v', 'profile', 'descriptor', 'nonce', 'room', 'credential'];
const ANSWER_FIELDS = ['v', 'profile', 'descriptor', 'room', 'request', 'device', 'outcome'];
/**
 * The canonical reader treats these as optional. `readNodeAnswer` then insists on none of them for
 * a denial and on valid values for all three when the device is allowed in.
 */
const ADMISSION_FIELDS = ['secret', 'epoch', 'grant'];

type AskTerms = {
  readonly node: NodeRoomDescriptor;
  readonly deviceSk: Uint8Array;
  readonly credential: NostrEvent;
  readonly name?: string | null;
  readonly now: Seconds;
};

export function createNodeAsk({ node, deviceSk, credential, name, now }: AskTerms): SentAsk {
  // The device applies the same rule to its own credential that `readNodeAsk` will apply, so a
  // credential for another device or room fails here and is not sent.
  if (!participantOf(node, credential, publicKeyOf(deviceSk), now)) throw new Error(INVALID_EVIDENCE);
  const expiresAt = Math.min(now + LONGEST_WAIT_SECONDS, endOf(node));
  // The name is cleaned before it is sent because `readNodeAsk` refuses a name that cleaning would
  // change. With no usable name the field is undefined, which the reader accepts as optional.
  const content = {
    v: 1,
    profile: ASK,
    descriptor: node.event.id,
    nonce: toBase64url(randomBytes(32)),
    room: node.room,
    credential,
    name: sanitiseDisplayName(name) ?? undefined,
  };
  const { id, event } = wrapNodeMessage({
    kind: KINDS.INVITATION_REQUEST,
    content,
    senderSk: deviceSk,
    recipient: node.authority,
    createdAt: now,
    expiresAt,
  });
  return { event, requestId: id, expiresAt };
}

type AskReading = {
  readonly node: NodeRoomDescriptor;
  readonly authoritySk: Uint8Array;
  readonly event: unknown;
  readonly now: Seconds;
};

export function readNodeAsk({ node, authoritySk, event, now }: AskReading): NodeAsk | null {
  // Nothing is unwrapped unless the key is the one the descriptor names and the descriptor is
  // still current at `now`.
  const isKeeper = publicKeyOf(authoritySk) === node.authority && currentNodeDescriptor(node, now) !== null;
  const opened = isKeeper ? unwrapNodeMessage(event, authoritySk, now) : null;
  if (opened?.message.kind !== KINDS.INVITATION_REQUEST) return null;
  // The device is the key that sent the message, not a field of the content. `participantOf` then
  // demands a credential for exactly this key, so one device cannot present the credential of
  // another.
  const { id, pubkey: device, content } = opened.message;
  const fields = readCanonical(content, ASK_FIELDS, ['name']);
  if (fields?.v !== 1 || fields.profile !== ASK || !isToken(fields.nonce) || !isAbout(node, fields)) return null;
  const credential = readNodeEvent(fields.credential, LONGEST_CREDENTIAL);
  const participant = credential && participantOf(node, credential, device, now);
  if (!participant) return null;
  const name = sanitiseDisplayName(fields.name);
  // a name that changes when it is cleaned was made to deceive
  if (fields.name !== undefined && fields.name !== name) return null;
  return { id, device, participant, credential, name, expiresAt: opened.expiresAt };
}

type AnswerTerms = {
  readonly node: NodeRoomDescriptor;
  readonly authoritySk: Uint8Array;
  /** The request as it arrived. */
  readonly request: NostrEvent;
  /** Without it the device is refused. */
  readonly admission?: { readonly roomSecret: Uint8Array; readonly epochHint: number; readonly grant: NostrEvent };
  readonly now: Seconds;
};

/**
 * Takes the request event and not a finished `NodeAsk`, so the id and device in the answer come
 * from evidence checked at `now`. A denial needs a readable ask too: an invalid or expired request
 * throws and gets no answer.
 */
export function createNodeAnswer({ node, authoritySk, request, admission, now }: AnswerTerms): NostrEvent {
  const ask = readNodeAsk({ node, authoritySk, event: request, now });
  if (!ask || (admission && !isAdmission(node, ask.device, admission, now))) throw new Error(INVALID_EVIDENCE);
  const content = {
    v: 1,
    profile: ANSWER,
    descriptor: node.event.id,
    room: node.room,
    request: ask.id,
    device: ask.device,
    outcome: admission ? 'allow' : 'deny',
    secret: admission && toBase64url(admission.roomSecret),
    epoch: admission?.epochHint,
    grant: admission?.grant,
  };
  // The earliest of three limits ends the answer. With `now` at 1000 and an ask that expires at
  // 1060, the answer ends at 1060; for an ask that expires at 1200 it ends at 1090, unless the
  // room ends sooner.
  return wrapNodeMessage({
    kind: KINDS.INVITATION_GRANT,
    content,
    senderSk: authoritySk,
    recipient: ask.device,
    createdAt: now,
    expiresAt: Math.min(ask.expiresAt, now + ANSWER_SECONDS, endOf(node)),
  }).event;
}

type AnswerReading = {
  readonly node: NodeRoomDescriptor;
  readonly deviceSk: Uint8Array;
  readonly event: unknown;
  readonly ask: Pick<SentAsk, 'requestId' | 'expiresAt'>;
  readonly now: Seconds;
};

/** Null for an event that does not answer this request. The caller that gets the secret wipes it. */
export function readNodeAnswer({ node, deviceSk, event, ask, now }: AnswerReading): NodeAdmission | 'denied' | null {
  const opened = ask.expiresAt > now ? unwrapNodeMessage(event, deviceSk, now) : null;
  if (opened?.message.kind !== KINDS.INVITATION_GRANT || opened.message.pubkey !== node.authority) return null;
  const { created_at: createdAt, content } = opened.message;
  // The lifetime is measured from the message's own creation time. For an answer made at 1000 to
  // an ask that expires at 1200, an expiry of 1090 passes and 1091 does not.
  if (opened.expiresAt > Math.min(ask.expiresAt, createdAt + ANSWER_SECONDS)) return null;
  const device = publicKeyOf(deviceSk);
  const fields = readCanonical(content, ANSWER_FIELDS, ADMISSION_FIELDS);
  if (fields?.v !== 1 || fields.profile !== ANSWER || !isAbout(node, fields)) return null;
  if (fields.request !== ask.requestId || fields.device !== device) return null;

  const { outcome, secret: text, epoch } = fields;
  const admits = ADMISSION_FIELDS.filter((name) => fields[name] !== undefined).length;
  // A denial that also carries a secret, an epoch or a grant contradicts itself, so it counts as
  // no answer and not as a refusal.
  if (outcome === 'deny') return admits === 0 ? 'denied' : null;
  const grant = outcome === 'allow' ? readMemberGrant(fields.grant, node, device, now) : null;
  // The secret is decoded last, after the grant and the epoch have passed, so a failure in either
  // leaves no decoded bytes behind to wipe.
  const secret = grant && isEpoch(epoch) && isToken(text) ? readSecret(node, text) : null;
  return grant && secret && { secret, epochHint: epoch as number, grant };
}

/**
 * A room without an end counts as ending at infinity, so the value can go straight into
 * `Math.min`.
 */
const endOf = ({ endsAt = Number.POSITIVE_INFINITY }: NodeRoomDescriptor) => endsAt;

const isAbout = (node: NodeRoomDescriptor, { descriptor, room }: Readonly<Record<string, unknown>>) =>
  descriptor === node.event.id && room === node.room;

/** The person who has signed for the device in this room. The keys of the room's authority and of the node are not accepted. */
function participantOf(node: NodeRoomDescriptor, credential: NostrEvent, device: string, now: Seconds): string | null {
  if (device === node.authority || device === node.serviceKey) return null;
  const check = verifyDeviceCredential(credential, { roomId: node.room, now });
  return check.ok && check.device === device ? check.participant : null;
}

/**
 * Makes the checks that `readNodeAnswer` repeats on the device, so an admission that the device
 * would reject is not sent.
 */
const isAdmission = (
  node: NodeRoomDescriptor,
  device: string,
  { roomSecret, epochHint, grant }: NonNullable<AnswerTerms['admission']>,
  now: Seconds,
) => isEpoch(epochHint) && leadsTo(node, roomSecret) && readMemberGrant(grant, node, device, now) !== null;

/**
 * On success the decoded bytes belong to the caller. A secret of another room is wiped here, and
 * text that cannot be decoded gives null like any other mismatch.
 */
function readSecret(node: NodeRoomDescriptor, text: string): Uint8Array | null {
  try {
    const secret = fromBase64url(text);
    if (leadsTo(node, secret)) return secret;
    wipe(secret);
  } catch {
    // the text is not valid base64url
  }
  return null;
}

/**
 * The room id is derived from the secret, so a match shows that the secret belongs to this room.
 * The key that comes with the derivation is not needed and is wiped; the secret is left to the
 * caller.
 */
function leadsTo({ room }: NodeRoomDescriptor, secret: Uint8Array): boolean {
  const { roomId, roomKey } = deriveRoom(secret);
  wipe(roomKey);
  return roomId === room;
}
