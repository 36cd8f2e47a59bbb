/*
 * Seals a roster entry into a signed event and opens such events again. Sealing encrypts the entry
 * as JSON with the epoch's key, names the epoch in the `d` tag and signs with the device's key.
 * Opening first checks the event's size and form, then decrypts it, then compares the entry with
 * its credential, and verifies the event's signature last. A failed check gives null.
 */
import { isHexKeyInAnyCase } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { capExpirationTag, type Expiry } from '../events/expiration.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { LABELS } from '../labels.ts';
import type { ScopeKey } from '../room-keys.ts';
import { type EntryReading, type RosterEntry, readRosterEntry } from './roster-entry.ts';
import { openStatement } from './sealed-statement.ts';

export type RosterSealing = {
  /** The room's present keys. At epoch 0 they are the room's own. */
  readonly epoch: ScopeKey;
  readonly deviceSk: Uint8Array;
  readonly expiresAt?: Expiry | undefined;
};

export type RosterOpening = EntryReading & {
  readonly roomId: string;
  readonly epoch: ScopeKey;
  /** A caller that has checked the event's signature before passes its own function. */
  readonly verify?: EventCheck | undefined;
};

const LONGEST_EVENT = 131_072;
const MOST_TAGS = 32;
const MOST_TAG_PARTS = 16;

export function sealRosterEntry(entry: RosterEntry, { epoch, deviceSk, expiresAt }: RosterSealing): NostrEvent {
  // JSON would write a Map as {}, so the pairs in `claims` become a plain object first.
  const content = encryptNip44(JSON.stringify({ ...entry, claims: Object.fromEntries(entry.claims) }), epoch.key);
  const tags = capExpirationTag([['d', epoch.id]], expiresAt);
  return signEvent({ kind: ROOM_EVENT_KINDS.ROSTER, created_at: entry.updatedAt, tags, content }, deviceSk);
}

/** The entry, if it comes from the device and a person has signed for that device. */
export function openRosterEntry(event: NostrEvent, opening: RosterOpening): RosterEntry | null {
  const { roomId, epoch, now, verify = verifyEventUncached } = opening;
  if (event.kind !== ROOM_EVENT_KINDS.ROSTER || epochOf(event) !== epoch.id) return null;
  const statement = openStatement(event, { roomId, key: epoch.key, label: LABELS.rosterEnvelope2 });
  const entry = statement && readRosterEntry(statement.content, opening);
  if (!entry) return null;

  const vouched = verifyDeviceCredential(entry.credential, { roomId, now });
  if (!vouched.ok || vouched.device !== entry.device || vouched.participant !== entry.participant) return null;
  // For a statement without a signature inside, isFrom only compares keys, so it proves nothing
  // until `verify` has confirmed the event. Both must hold.
  return statement.isFrom(entry.device, entry.updatedAt) && verify(event) ? entry : null;
}

/** Null when the event is larger than any honest one, or has more fields. */
function epochOf({ tags, content, ...rest }: NostrEvent): string | null {
  if (content.length > LONGEST_EVENT || rest.created_at < 0 || tags.length > MOST_TAGS) return null;
  if (!tags.every(([name, ...values]) => name && values.length > 0 && values.length < MOST_TAG_PARTS)) return null;
  const named = new Map(tags.map(([name, ...values]) => [name, values]));
  // A repeated name makes the map smaller than the list: two `d` tags give size 1 for length 2.
  // The size is measured again in bytes, as one character can take several.
  if (named.size !== tags.length || utf8(JSON.stringify({ ...rest, tags, content })).length > LONGEST_EVENT)
    return null;

  const [epochId, ...more] = named.get('d') ?? [];
  // Only the form is tested, not whether the time has passed. A missing tag counts as '0'; '007'
  // fails, and 15 digits still fit exactly in a number.
  const isTimely = (named.get('expiration') ?? ['0']).every((end) => /^(0|[1-9]\d{0,14})$/.test(end));
  return isHexKeyInAnyCase(epochId) && more.length === 0 && isTimely ? epochId.toLowerCase() : null;
}
