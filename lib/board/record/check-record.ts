import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromBase64url, utf8 } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../session/kit.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { BOARD_RECORD_KIND, MAX_CLOCK } from '../encoding/kinds.ts';
import { decodeCanonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import { type Checked, checked, must } from '../wire/checked.ts';
import { isEndpointList } from './endpoints.ts';

/** The record of who is on a board and where it lies, as the board's authority has signed it. */
export type BoardRecord = {
  readonly event: NostrEvent;
  readonly body: BoardRecordBody;
  /** How far the edits of the epoch before this one count. */
  readonly frozen: StateVector | null;
};

/** The content of a record. Dates are whole seconds. */
export type BoardRecordBody = {
  readonly v: 1;
  /** The board's id. After it come the epoch, and the record's number in the chain of all records. */
  readonly b: string;
  readonly e: number;
  readonly seq: number;
  /** The id of the record before this one. */
  readonly prev: string | null;
  /** When the board was made. */
  readonly created: number;
  /** The person whose device sends the record. */
  readonly keeper: string;
  /** Whether everyone with the link may join, or only people whom the keeper approves. */
  readonly mode: 'link' | 'approve';
  readonly members: readonly BoardMember[];
  /** The beginnings of the keys of all devices whose edits go on into this epoch. */
  readonly keep: readonly string[];
  readonly frozen: { readonly e: number; readonly sv: string } | null;
  readonly invite: string;
  readonly relays: readonly string[];
  readonly servers: readonly string[];
  /** Relays and servers that the board has left, and until when they are still read. */
  readonly grace: {
    readonly relays: readonly string[];
    readonly servers: readonly string[];
    readonly until: number;
  } | null;
};

export type BoardMember = {
  readonly p: string;
  readonly since: number;
  readonly via: 'creator' | 'link' | 'approved';
};

export type ExpectedRecord = {
  readonly authority: string;
  readonly boardId: string;
  readonly epoch: number;
  /** When the board was made, once that is known. */
  readonly created?: number;
  /** The person who sent the event in which the record came. */
  readonly outerParticipant: string;
};

const FIELDS = 'v,b,e,seq,prev,created,keeper,mode,members,keep,frozen,invite,relays,servers,grace'.split(',');

const MAX_CONTENT_BYTES = 32_768;
const MAX_TAGS = 16;
const MAX_TAG_PARTS = 8;
const MAX_TAG_LENGTH = 256;
/** The people who can be on a board, its keeper included. */
export const MOST_MEMBERS = 32;
const MAX_KEPT_DEVICES = 128;
const MAX_FROZEN_CLIENTS = 1024;
export const MAX_INVITE_BYTES = 1024;

const DEVICE_PREFIX = /^[0-9a-f]{16}$/;

/** Checks a received record. Never throws. */
export function checkBoardRecord(event: NostrEvent, expected: ExpectedRecord): Checked<BoardRecord> {
  try {
    return checked(() => check(event, expected));
  } catch {
    return { ok: false, reason: 'malformed record' };
  }
}

function check(received: NostrEvent, expected: ExpectedRecord): BoardRecord {
  const event = readEvent(received);
  must(event !== null, 'malformed record');
  must(utf8(event.content).length <= MAX_CONTENT_BYTES, 'record content too large');
  must(event.created_at >= 0, 'invalid record timestamp');
  const isByAuthority = event.kind === BOARD_RECORD_KIND && event.pubkey === expected.authority;
  must(isByAuthority, 'wrong record authority or kind');
  must(event.tags.length <= MAX_TAGS && event.tags.every(isTagWithin), 'record tags exceed bounds');
  must(verifyEventUncached(event), 'record signature does not verify');

  const content: unknown = JSON.parse(event.content);
  must(isRecord(content), 'malformed record');
  must(hasExactly(content, FIELDS) && content.v === 1, 'record fields invalid');
  const place = readPlace(content, expected);
  const people = readPeople(content, place.keeper);
  const { frozen, cut } = readFrozen(content.frozen, place.e);
  const body: BoardRecordBody = { v: 1, ...place, ...people, frozen, ...readAddresses(content) };
  must(canonicalJson(body) === event.content, 'record content is not canonical JSON');
  return { event, body, frozen: cut };
}

type Fields = { readonly [field: string]: unknown };

function readPlace({ b, e, seq, prev, created, keeper }: Fields, expected: ExpectedRecord) {
  must(b === expected.boardId && e === expected.epoch, 'record board or epoch mismatch');
  const isLink = prev === null || isHexKey(prev);
  must(isCount(seq) && isLink && (prev === null) === (seq === 0), 'record sequence invalid');
  must(isCount(created) && created === (expected.created ?? created), 'board creation time changed');
  must(isHexKey(keeper) && keeper === expected.outerParticipant, 'outer signer is not the keeper');
  return { b, e, seq, prev, created, keeper };
}

function readPeople(
  { mode, members, keep }: Fields,
  keeper: string,
): Pick<BoardRecordBody, 'mode' | 'members' | 'keep'> {
  must(mode === 'link' || mode === 'approve', 'unknown membership mode');
  const isWithin = Array.isArray(members) && members.length >= 1 && members.length <= MOST_MEMBERS;
  must(isWithin, 'member bound exceeded');
  must(members.every(isMember), 'invalid member');
  const people = members.map(({ p }) => p);
  must(isAscending(people) && people.includes(keeper), 'members unsorted or keeper absent');
  must(Array.isArray(keep) && keep.length <= MAX_KEPT_DEVICES, 'invalid carried device set');
  must(keep.every(isDevicePrefix) && isAscending(keep), 'invalid carried device set');
  return { mode, members, keep };
}

function readFrozen(frozen: unknown, epoch: number) {
  if (epoch === 0) {
    must(frozen === null, 'epoch zero has a frozen cut');
    return { frozen, cut: null };
  }
  must(isRecord(frozen) && hasExactly(frozen, ['e', 'sv']), 'invalid frozen epoch');
  const { e, sv } = frozen;
  must(e === epoch - 1 && typeof sv === 'string', 'invalid frozen epoch');
  const vector = decodeCanonicalStateVector(fromBase64url(sv));
  const isWithin =
    vector.ok &&
    vector.entries.size <= MAX_FROZEN_CLIENTS &&
    [...vector.entries.values()].every((clock) => clock <= MAX_CLOCK);
  must(isWithin, 'invalid frozen state vector');
  return { frozen: { e, sv }, cut: vector.entries };
}

function readAddresses({ invite, relays, servers, grace }: Fields) {
  must(typeof invite === 'string' && utf8(invite).length <= MAX_INVITE_BYTES, 'invitation too large');
  must(isEndpointList(relays, 'relay', 1) && isEndpointList(servers, 'server', 0), 'invalid endpoints');
  must(grace === null || isGrace(grace), 'invalid endpoint grace');
  return { invite, relays, servers, grace };
}

function isGrace(value: unknown): value is NonNullable<BoardRecordBody['grace']> {
  if (!isRecord(value) || !hasExactly(value, ['relays', 'servers', 'until'])) return false;
  const { relays, servers, until } = value;
  return isEndpointList(relays, 'relay', 0) && isEndpointList(servers, 'server', 0) && isCount(until);
}

const isMember = (value: unknown): value is BoardMember =>
  isRecord(value) &&
  hasExactly(value, ['p', 'since', 'via']) &&
  isHexKey(value.p) &&
  isCount(value.since) &&
  ['creator', 'link', 'approved'].some((way) => way === value.via);

const isTagWithin = (tag: readonly string[]) =>
  tag.length <= MAX_TAG_PARTS && tag.every((part) => part.length <= MAX_TAG_LENGTH);

const isDevicePrefix = (value: unknown): value is string => typeof value === 'string' && DEVICE_PREFIX.test(value);

const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

/** Whether the texts are sorted, and none stands there twice. */
const isAscending = (list: readonly string[]) => list.every((each, at) => at === 0 || (list[at - 1] as string) < each);
