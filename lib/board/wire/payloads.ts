import { isHexKey, isRecord } from '../../check.ts';
import { fromBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { messageOf } from '../../message-of.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { sanitiseDisplayName, verifyEventUncached } from '../../session/kit.ts';
import { type ClockRanges, checkUpdateShape } from '../document/update-shape.ts';
import { deriveClientId, isCounter } from '../encoding/client-ids.ts';
import { MAX_PART_BYTES, MAX_PARTS, type PartedType, type PayloadType } from '../encoding/kinds.ts';
import { decodeCanonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import { type Checked, checked, must, mustPass, refuse } from './checked.ts';
import type { ReadPart } from './parts.ts';

/** A part of an edit. Its client ids come from the counters `k`, and `sh` is the hash of the whole edit. */
export type UpdatePart = ReadPart & {
  readonly k: readonly number[];
  readonly sh: string;
  /** The clocks of an edit in one part. Others are checked once they are whole. */
  readonly ranges?: ClockRanges;
};

/** A part of a member's note: the state vector of their device's board in parts, and a digest of the content. */
export type MemberNotePart = ReadPart & {
  readonly sh: string;
  readonly dg: string;
  readonly name?: string;
  /** The state vector of a note in one part. */
  readonly stateVector?: StateVector;
};

/** A person takes back the credential of one of their devices. */
export type Retraction = { readonly rc: NostrEvent; readonly del: NostrEvent };

/** The whole board, in parts or on file servers. `svh` is the hash of its state vector, `dg` the digest of its content. */
export type SnapshotPayload = { readonly svh: string; readonly dg: string } & (
  | (ReadPart & { readonly kind: 'inline'; readonly sh: string })
  | { readonly kind: 'blossom'; readonly h: string; readonly n: number; readonly srv: readonly string[] }
);

export type Payloads = {
  readonly u: UpdatePart;
  readonly m: MemberNotePart;
  readonly x: Retraction;
  readonly s: SnapshotPayload;
  readonly r: { readonly rec: NostrEvent };
  /** The card and the field in which the member is at work. */
  readonly p: { readonly card?: string; readonly field?: string };
};

export type PayloadSender = { readonly boardId: string; readonly device: string; readonly participant: string };

type Fields = { readonly [field: string]: unknown };

export const MAX_COUNTERS = 16;
const MAX_NAME_LENGTH = 32;
const MAX_FIELD_LENGTH = 32;
const MAX_BLOB_BYTES = 2 ** 24;
const MAX_SERVERS = 8;
const MAX_SERVER_BYTES = 100;

export const checkPayload = <Type extends PayloadType>(
  type: Type,
  fields: Fields,
  sender: PayloadSender,
): Checked<Payloads[Type]> => checked(() => READERS[type](fields, sender));

/** Checks that a whole edit is what its parts said, and is from their sender. Senders check as well, before they sign. */
export const checkWholeUpdate = (
  update: Uint8Array,
  { k, sh }: Pick<UpdatePart, 'k' | 'sh'>,
  { boardId, device }: Pick<PayloadSender, 'boardId' | 'device'>,
): Checked<ClockRanges> =>
  checked(() => {
    must(areCounters(k), 'u.k must be sorted distinct u32 counters');
    mustHash(update, sh);
    const shape = checkUpdateShape(update);
    if (!shape.ok) refuse(`update shape: ${shape.reason}`);
    const own = new Set(k.map((counter) => deriveClientId(boardId, device, counter)));
    for (const client of shape.ranges.keys()) {
      must(own.has(client), `update carries an id not derived from k and cert.pubkey: ${client}`);
    }
    return shape.ranges;
  });

const READERS: { readonly [Type in PayloadType]: (fields: Fields, sender: PayloadSender) => Payloads[Type] } = {
  u(fields, sender) {
    const yBytes = readPartBytes(fields.y);
    const { k, sh } = fields;
    must(Array.isArray(k) && k.length >= 1 && k.length <= MAX_COUNTERS, 'u.k must be an array of 1 to 16 entries');
    must(k.every(isCounter), 'u.k entries must be u32 integers');
    must(areCounters(k), 'u.k must be sorted and distinct');
    must(isHexKey(sh), 'u.sh must be 64 lowercase hex characters');
    const part = { k, sh, ...readPlace('u', fields), yBytes };
    return part.of === 1 ? { ...part, ranges: mustPass(checkWholeUpdate(yBytes, part, sender)) } : part;
  },

  m(fields) {
    const yBytes = readPartBytes(fields.y);
    const { sh, dg, name } = fields;
    must(isHexKey(sh), 'm.sh must be 64 lowercase hex characters');
    must(isHexKey(dg), 'm.dg must be 64 lowercase hex characters');
    const part = { sh, dg, ...readPlace('m', fields), yBytes, ...readName(name) };
    if (part.of > 1) return part;
    mustHash(yBytes, sh);
    const vector = decodeCanonicalStateVector(yBytes);
    return vector.ok ? { ...part, stateVector: vector.entries } : refuse(`canonical state vector: ${vector.reason}`);
  },

  x(fields, { participant }) {
    const [rc, del] = [readEvent(fields.rc), readEvent(fields.del)];
    must(rc !== null, 'x.rc is not a signed-event-shaped object');
    must(del !== null, 'x.del is not a signed-event-shaped object');
    must(del.kind === 5, 'x.del.kind must be 5');
    must(del.content === '', 'x.del.content must be empty');
    const tags = JSON.stringify([['e', rc.id]]);
    must(JSON.stringify(del.tags) === tags, `x.del.tags must be exactly ${tags}`);
    must(del.pubkey === rc.pubkey, 'x.del.pubkey must equal x.rc.pubkey');
    must(rc.pubkey === participant, 'x.rc.pubkey must equal the sending participant (cred.pubkey)');
    // checked at its own time: a credential that has run out can still be taken back
    const credential = verifyPersonCredential(rc, { identity: rc.pubkey, now: rc.created_at });
    if (!credential.ok) refuse(`x.rc credential: ${credential.reason}`);
    must(verifyEventUncached(del), 'x.del signature does not verify');
    return { rc, del };
  },

  s(fields) {
    const yBytes = 'y' in fields ? readPartBytes(fields.y) : null;
    const { svh, dg, sh, h, n, srv } = fields;
    must(isHexKey(svh), 's.svh must be 64 lowercase hex characters');
    must(isHexKey(dg), 's.dg must be 64 lowercase hex characters');
    const isInline = ['sh', 'i', 'of', 'y'].some((name) => name in fields);
    const isOnServers = ['h', 'n', 'srv'].some((name) => name in fields);
    must(isInline !== isOnServers, 's payload must carry exactly one of the inline or Blossom field sets');
    if (isInline) {
      must(isHexKey(sh), 's.sh must be 64 lowercase hex characters');
      const place = readPlace('s', fields);
      must(yBytes !== null, 's.y must be a string');
      if (place.of === 1) mustHash(yBytes, sh);
      return { kind: 'inline', svh, dg, sh, ...place, yBytes };
    }
    must(isHexKey(h), 's.h must be 64 lowercase hex characters');
    must(isWithin(n, 1, MAX_BLOB_BYTES), 's.n must be 1 to 16777216');
    must(Array.isArray(srv) && srv.length >= 1 && srv.length <= MAX_SERVERS, 's.srv must have 1 to 8 entries');
    must(srv.every(isServer), 's.srv entries must be strings of at most 100 bytes');
    return { kind: 'blossom', svh, dg, h, n, srv };
  },

  r(fields) {
    const rec = readEvent(fields.rec);
    must(rec !== null, 'r.rec is not a signed-event-shaped object');
    return { rec };
  },

  p({ f }) {
    must(isRecord(f), 'p.f must be an object');
    const { card, field } = f;
    must(card === undefined || typeof card === 'string', 'p.f.card must be a string');
    const isShort = field === undefined || isTextWithin(field, MAX_FIELD_LENGTH);
    must(isShort, 'p.f.field must be a string of at most 32 characters');
    return { ...(card !== undefined && { card }), ...(field !== undefined && { field: field as string }) };
  },
};

function readPartBytes(y: unknown): Uint8Array {
  must(typeof y === 'string', 'y must be a string');
  let bytes: Uint8Array;
  try {
    bytes = fromBase64url(y);
  } catch (error) {
    return refuse(`y is not valid base64url: ${messageOf(error)}`);
  }
  must(bytes.length <= MAX_PART_BYTES, `y exceeds ${MAX_PART_BYTES} bytes`);
  return bytes;
}

function readPlace(type: PartedType, { i, of }: Fields) {
  must(isWithin(of, 1, MAX_PARTS[type]), `${type}.of out of range`);
  must(isWithin(i, 0, of - 1), `${type}.i out of range`);
  return { i, of };
}

function readName(name: unknown): { readonly name?: string } {
  if (name === undefined) return {};
  must(isTextWithin(name, MAX_NAME_LENGTH), 'm.name must be a string within the display-name length bound');
  must(sanitiseDisplayName(name) === name, 'm.name is not sanitised');
  return { name };
}

function mustHash(bytes: Uint8Array, sh: string): void {
  const hash = toHex(sha256(bytes));
  must(hash === sh, `y does not hash to sh (expected ${sh}, got ${hash})`);
}

export const areCounters = (k: readonly unknown[]): k is readonly number[] =>
  k.length >= 1 &&
  k.length <= MAX_COUNTERS &&
  k.every((each, at) => isCounter(each) && (at === 0 || (k[at - 1] as number) < each));

const isWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

/** Whether the value is a text of at most so many code points. */
const isTextWithin = (value: unknown, most: number): value is string =>
  typeof value === 'string' && [...value].length <= most;

const isServer = (value: unknown) => typeof value === 'string' && utf8(value).length <= MAX_SERVER_BYTES;
