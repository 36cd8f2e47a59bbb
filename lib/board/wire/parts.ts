import { concatBytes, isSameBytes, toBase64url, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { MAX_PART_BYTES } from '../encoding/kinds.ts';
import { type Checked, checked, must } from './checked.ts';

/** One piece of a large payload, as it is written into an event. */
export type WrittenPart = { readonly i: number; readonly of: number; readonly y: string };

/** One piece of a large payload, as `checkBoardEvent` gives it. */
export type ReadPart = { readonly i: number; readonly of: number; readonly yBytes: Uint8Array };

export function splitIntoParts(bytes: Uint8Array, cap: number): readonly WrittenPart[] {
  const of = Math.max(1, Math.ceil(bytes.length / MAX_PART_BYTES));
  if (of > cap) throw new Error(`part count ${of} exceeds the cap of ${cap}`);
  return Array.from({ length: of }, (_, i) => {
    const start = i * MAX_PART_BYTES;
    return { i, of, y: toBase64url(bytes.subarray(start, start + MAX_PART_BYTES)) };
  });
}

/** Puts the parts together, in whatever order they come. `sh` is the hash of the whole. */
export function reassembleParts(parts: readonly ReadPart[], sh: string): Checked<Uint8Array> {
  return checked(() => {
    const of = parts[0]?.of;
    must(of !== undefined, 'no parts supplied');
    must(
      parts.every((part) => part.of === of),
      'parts disagree on of',
    );
    must(parts.length === of, `expected ${of} parts, got ${parts.length}`);
    const places = new Map<number, Uint8Array>();
    for (const { i, yBytes } of parts) {
      const known = places.get(i);
      must(!known || isSameBytes(known, yBytes), `duplicate index ${i} with differing bytes`);
      places.set(i, yBytes);
    }
    const inOrder = Array.from({ length: of }, (_, i) => {
      const bytes = places.get(i);
      must(bytes !== undefined, 'missing part indices');
      return bytes;
    });
    const whole = concatBytes(...inOrder);
    const hash = toHex(sha256(whole));
    must(hash === sh, `sha256 mismatch: expected ${sh}, got ${hash}`);
    return whole;
  });
}

/**
 * Chooses an event for each place of an edit. When a sending was cut short, the edit is signed anew, and other devices get some places
 * twice. Null when two events have different bytes for one place.
 */
export function onePerPlace<Part extends { readonly payload: ReadPart }>([first, ...others]: readonly [
  Part,
  ...(readonly Part[]),
]): readonly [Part, ...(readonly Part[])] | null {
  const chosen: [Part, ...Part[]] = [first];
  for (const part of others) {
    const known = chosen.find(({ payload }) => payload.i === part.payload.i);
    if (!known) chosen.push(part);
    else if (!isSameBytes(known.payload.yBytes, part.payload.yBytes)) return null;
  }
  return chosen;
}
