import { isHexKey } from '../../check.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { sanitiseDisplayName } from '../../session/kit.ts';
import { MAX_PARTS, type PartedType } from '../encoding/kinds.ts';
import type { WrittenPart } from './parts.ts';
import { areCounters, MAX_COUNTERS } from './payloads.ts';

/** The payloads as they are written. The order of their fields is part of the wire. */

export function updatePayload(k: readonly number[], sh: string, { i, of, y }: WrittenPart) {
  const isCount = k.length >= 1 && k.length <= MAX_COUNTERS;
  insist(isCount, `u payload k must have 1 to ${MAX_COUNTERS} entries, got ${k.length}`);
  insist(areCounters(k), 'u payload k must be sorted and distinct');
  insistOnHashes('u', { sh });
  insistOnPlace('u', { i, of });
  return { k, sh, i, of, y };
}

/** `sh` is the hash of the device's whole state vector, `dg` the digest of what its board holds. */
export function memberNotePayload(sh: string, dg: string, { i, of, y }: WrittenPart, name?: string) {
  insistOnHashes('m', { sh, dg });
  insistOnPlace('m', { i, of });
  const shown = sanitiseDisplayName(name);
  return { sh, dg, i, of, y, ...(shown && { name: shown }) };
}

/** `del` deletes the credential, as NIP-09 has it. */
export const retractionPayload = (rc: NostrEvent, del: NostrEvent) => ({ rc: copyOf(rc), del: copyOf(del) });

/** Followed by one of two sets of fields: those of a part, or where the whole lies. */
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

/** The seven fields alone: what else an object has would travel with it. */
function copyOf(event: NostrEvent): NostrEvent {
  const copy = readEvent(event);
  if (!copy) throw new RangeError('a payload can only hold a signed event');
  return copy;
}
