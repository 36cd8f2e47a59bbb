import { isHexKey } from '../../check.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { sanitiseDisplayName } from '../../session/kit.ts';
import { MAX_PARTS, type PartedType } from '../encoding/kinds.ts';
import type { WrittenPart } from './parts.ts';
import { areCounters, MAX_COUNTERS } from './payloads.ts';

/** Builds the payload of a part of an edit. The order of the fields is part of the wire format, here and below. */

export function updatePayload(k: readonly number[], sh: string, { i, of, y }: WrittenPart) {
  const isCount = k.length >= 1 && k.length <= MAX_COUNTERS;
  insist(isCount, `u payload k must have 1 to ${MAX_COUNTERS} entries, got ${k.length}`);
  insist(areCounters(k), 'u payload k must be sorted and distinct');
  insistOnHashes('u', { sh });
  insistOnPlace('u', { i, of });
  return { k, sh, i, of, y };
}

/** Builds a part of a member's note. `sh` is the hash of the device's whole state vector, `dg` the digest of its board's content. */
export function memberNotePayload(sh: string, dg: string, { i, of, y }: WrittenPart, name?: string) {
  insistOnHashes('m', { sh, dg });
  insistOnPlace('m', { i, of });
  const shown = sanitiseDisplayName(name);
  return { sh, dg, i, of, y, ...(shown && { name: shown }) };
}

/** Builds the payload by which a person takes back a credential. `del` deletes the credential, as NIP-09 has it. */
export const retractionPayload = (rc: NostrEvent, del: NostrEvent) => ({ rc: copyOf(rc), del: copyOf(del) });

/** Builds the beginning of a snapshot's payload. The fields of a part follow, or the place where the whole snapshot lies. */
export function snapshotPayload(svh: string, dg: string) {
  insistOnHashes('s', { svh, dg });
  return { svh, dg };
}

export const recordPayload = (rec: NostrEvent) => ({ rec: copyOf(rec) });

function insist(holds: boolean, failure: string): void {
  if (!holds) throw new RangeError(failure);
}

function insistOnHashes(type: PartedType, hashes: Readonly<Record<string, string>>): void {
  for (const [name, hash] of Object.entries(hashes)) {
    insist(isHexKey(hash), `${type} payload ${name} must be 64 lowercase hex characters`);
  }
}

function insistOnPlace(type: PartedType, { i, of }: Pick<WrittenPart, 'i' | 'of'>): void {
  const isWithin = Number.isInteger(i) && Number.isInteger(of) && i >= 0 && i < of && of <= MAX_PARTS[type];
  insist(isWithin, `${type} payload i/of out of range (i=${i}, of=${of})`);
}

/** Copies the seven fields of an event: any other field of the object would travel with it. */
function copyOf(event: NostrEvent): NostrEvent {
  const copy = readEvent(event);
  if (!copy) throw new RangeError('a payload can only hold a signed event');
  return copy;
}
