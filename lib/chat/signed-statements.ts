/*
 * Signs statements about a room with the authority's key and checks such signatures. Both
 * directions depend on one canonical form: signing brings a statement into it, and checking
 * refuses whatever is not in it already. Lists of admins and channels have signing functions of
 * their own, and the other statements are hashed here together with the room and a version. A
 * change to the canonical form or to the hashed text makes signatures invalid that other devices
 * have made.
 */
import { isHexKeyInAnyCase } from '../check.ts';
import { sha256 } from '../crypto/hash.ts';
import { signDigest, verifyDigest } from '../crypto/nostr-keys.ts';
import { normalizeRelayUrl } from '../nostr/relay-url.ts';
import {
  canonicalAdmins,
  canonicalChannels,
  signAdmins,
  signChannels,
  verifyAdmins,
  verifyChannels,
} from '../room/access/signed-lists.ts';
import { checkRoomRelays, checkStorageNodes } from '../room/invitations/relay-and-storage-lists.ts';
import { type ControlOperation, encodeControlMessage } from './control-message.ts';

/** Statements that only the room's authority can make, and every member can check. */
export type SignedOperation = Extract<ControlOperation, { readonly sig: string }>;
/**
 * The conditional type is applied to each member of the union in turn, so every operation keeps
 * its own fields. A plain `Omit` on the union would leave only the shared ones.
 */
type Unsigned<Operation> = Operation extends SignedOperation ? Omit<Operation, 'sig'> : never;
export type Statement = Unsigned<SignedOperation>;
/** The other statements are valid for one epoch of the room's keys. */
type Versioned = Exclude<Statement, { readonly op: 'admins' | 'channels' }>;
type Signed<Of extends Statement> = Extract<SignedOperation, Pick<Of, 'op'>>;

const MOST_SPEAKERS = 64;

/** Throws the sentence that says what is wrong, also when the list is too long to be sent. */
export function signStatement<Of extends Statement>(
  statement: Of,
  roomId: string,
  authoritySk: Uint8Array,
): Signed<Of> {
  if (authoritySk.length !== 32) throw new Error('authority secret key must be 32 bytes');
  // The canonical form is both signed and returned, so callers have to send the result and not
  // their own statement.
  const canonical = inOneForm(statement);
  const signed = { ...canonical, sig: sign(canonical, roomId, authoritySk) } as SignedOperation;
  try {
    // The encoded text is thrown away. This call only finds out whether the message can be sent.
    encodeControlMessage(signed);
  } catch {
    throw new Error('This list is full: one entry more, and the room could no longer be told of it.');
  }
  return signed as Signed<Of>;
}

/** Also false for malformed statements. */
export function isSignedBy(authority: string, operation: SignedOperation, roomId: string): boolean {
  if (operation.op === 'admins') return verifyAdmins({ ...operation, roomId, authority });
  if (operation.op === 'channels') return verifyChannels({ ...operation, roomId, authority });
  const { sig, ...statement } = operation;
  try {
    // members who keep the list compare its text, so only one form is accepted
    const isCanonical = JSON.stringify(inOneForm(statement)) === JSON.stringify(statement);
    return isCanonical && verifyDigest(sig, digestOf(statement, roomId), authority);
  } catch {
    // Malformed lists, room ids and versions make the helpers throw, which counts here as a
    // signature that does not fit.
    return false;
  }
}

/**
 * Spreading first and then overwriting a field keeps the order of the keys. The comparison of JSON
 * texts in `isSignedBy` needs this, as it would otherwise fail for statements with equal content.
 */
function inOneForm(statement: Statement): Statement {
  switch (statement.op) {
    case 'admins':
      return { ...statement, admins: canonicalAdmins(statement.admins) };
    case 'channels':
      return { ...statement, channels: canonicalChannels(statement.channels) };
    case 'relays':
      // Addresses are normalised before the `Set`, so two spellings of one relay count once, and
      // sorted afterwards, so the order of entry does not matter.
      return { ...statement, relays: checkRoomRelays([...new Set(statement.relays.map(normalizeRelayUrl))].sort()) };
    case 'storage':
      return { ...statement, nodes: checkStorageNodes(statement.nodes) };
    case 'meeting':
      return { ...statement, speakers: canonicalSpeakers(statement.speakers) };
    case 'recording':
    case 'recording-capture':
      return statement;
  }
}

function sign(statement: Statement, roomId: string, authoritySk: Uint8Array): string {
  if (statement.op === 'admins') return signAdmins({ ...statement, roomId, authoritySk });
  if (statement.op === 'channels') return signChannels({ ...statement, roomId, authoritySk });
  return signDigest(digestOf(statement, roomId), authoritySk);
}

function digestOf(statement: Versioned, roomId: string): Uint8Array {
  const { op, version } = statement;
  if (!isHexKeyInAnyCase(roomId)) throw new Error('room id must be 32-byte hex');
  if (!Number.isSafeInteger(version) || version < 0) throw new Error('version must be a non-negative integer');
  // The operation, the room and the version are part of the hash, so a signature cannot be moved
  // to another kind of statement, another room or another version. For a meeting that is on, in
  // version 3, the text ends in `:3:1:` and the JSON list of speakers.
  return sha256([`quendle/v1/${op}`, roomId.toLowerCase(), version, ...wordsOf(statement)].join(':'));
}

/**
 * The order of these words is part of what is signed. Lists go in as JSON, which keeps the borders
 * between entries clear.
 */
function wordsOf(statement: Versioned): readonly (string | number)[] {
  switch (statement.op) {
    case 'relays':
      return [JSON.stringify(statement.relays)];
    case 'storage':
      return [JSON.stringify(statement.nodes)];
    case 'meeting':
      return [Number(statement.on), JSON.stringify(statement.speakers)];
    case 'recording':
      return [statement.id, Number(statement.on)];
    case 'recording-capture':
      return [statement.id, statement.capture, statement.recorder, statement.device];
  }
}

function canonicalSpeakers(speakers: readonly string[]): readonly string[] {
  if (!speakers.every(isHexKeyInAnyCase)) throw new Error('a speaker is a 64-character hex pubkey');
  // Lower case comes before the `Set`, so "AB…" and "ab…" are one speaker, and the limit applies
  // to what remains: 65 entries with one duplicate are still accepted.
  const canonical = [...new Set(speakers.map((speaker) => speaker.toLowerCase()))].sort();
  if (canonical.length > MOST_SPEAKERS) throw new Error(`a meeting can have at most ${MOST_SPEAKERS} speakers`);
  return canonical;
}
