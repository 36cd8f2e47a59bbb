import { isRecord } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import type { Seconds } from '../../flow/clock.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { signatureMemory } from '../../nostr/event-verifier.ts';

/** A small square picture that travels inside other records. */
export type StillImage = {
  readonly v: 1;
  readonly mime: 'image/png' | 'image/webp';
  readonly width: number;
  readonly height: number;
  /** Base64. */
  readonly data: string;
  readonly sha256: string;
};

/** Returns the picture only when its bytes match the record. */
export type ReadStillImage = (value: unknown) => StillImage | null;

/** The public profile that a person shares with a room: their own signed event, and a photo that needs no download. */
export type RosterProfile = { readonly event: NostrEvent; readonly photo?: StillImage };

export const PROFILE_KIND = 0;

const LONGEST_CONTENT = 8_192;
const MOST_BYTES = 8_192;
/** Clocks may differ by this much. */
const AHEAD_SECONDS = 60;

/** People send the same profile again and again, in every room and from each of their devices. */
const hasValidSignature = signatureMemory(256);

/** A photo that cannot be read is left out. Any other error makes the profile invalid. */
export function parseRosterProfile(
  value: unknown,
  participant: string,
  now: Seconds,
  readImage: ReadStillImage,
): RosterProfile | null {
  const event = isRecord(value) ? readEvent(value.event) : null;
  if (!event || event.pubkey !== participant || event.kind !== PROFILE_KIND) return null;
  if (event.created_at < 0 || event.created_at > now + AHEAD_SECONDS) return null;
  if (event.content.length > LONGEST_CONTENT || utf8(JSON.stringify(event)).length > MOST_BYTES) return null;
  if (!readProfileContent(event.content) || !hasValidSignature(event)) return null;
  const photo = readImage((value as { photo?: unknown }).photo);
  return { event, ...(photo && { photo }) };
}

/** The contents of a profile event. Null when they cannot be read. */
export function readProfileContent(content: string): Readonly<Record<string, unknown>> | null {
  try {
    const value: unknown = JSON.parse(content);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
