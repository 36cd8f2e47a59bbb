import { isHexKey, isRecord } from '../check.ts';
import { fromHex, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';

/** The signed record of NIP-01. Everything that this program sends travels in such events. */
export type NostrEvent = {
  readonly id: string;
  readonly pubkey: string;
  readonly created_at: Seconds;
  readonly kind: number;
  readonly tags: readonly (readonly string[])[];
  readonly content: string;
  readonly sig: string;
};

export type UnsignedEvent = Pick<NostrEvent, 'kind' | 'created_at' | 'tags' | 'content'>;

export type Filter = {
  readonly ids?: readonly string[];
  readonly authors?: readonly string[];
  readonly kinds?: readonly number[];
  readonly since?: Seconds;
  readonly until?: Seconds;
  readonly limit?: number;
  /** Search words, for relays that support them (NIP-50). */
  readonly search?: string;
  readonly [tag: `#${string}`]: readonly string[] | undefined;
};

/** Signs for a person or a device. A signer may fail, ask the person, or change fields: callers check the event that it returns. */
export type EventSigner = {
  readonly pubkey: string;
  signEvent(event: UnsignedEvent, signal?: AbortSignal): Promise<NostrEvent>;
};

export function eventId(event: Omit<NostrEvent, 'id' | 'sig'>): string {
  const { pubkey, created_at, kind, tags, content } = event;
  return toHex(sha256(JSON.stringify([0, pubkey, created_at, kind, tags, content])));
}

/** Tests pass zeros as `randomness` to get the same signature each time. */
export function signEvent(event: UnsignedEvent, secretKey: Uint8Array, randomness?: Uint8Array): NostrEvent {
  const { kind, created_at, tags, content } = event;
  const whole = { pubkey: publicKeyOf(secretKey), created_at, kind, tags, content };
  const id = eventId(whole);
  return { id, ...whole, sig: signDigest(fromHex(id), secretKey, randomness) };
}

/** Relays pass events of these kinds on and do not store them. */
export const isEphemeralKind = (kind: number): boolean => kind >= 20_000 && kind < 30_000;

/** The first value of the first tag with this name. */
export const tagValue = (event: Pick<NostrEvent, 'tags'>, name: string): string | undefined =>
  event.tags.find((tag) => tag[0] === name)?.[1];

/**
 * Whether an event has exactly these tags, in this order. Signers may return tags of any shape, so their JSON texts are
 * compared.
 */
export const isSameTags = (tags: NostrEvent['tags'], expected: NostrEvent['tags']): boolean =>
  JSON.stringify(tags) === JSON.stringify(expected);

/** Of two lists or profiles of one person, the newer one counts (NIP-01). In the same second it is the one with the smaller id. */
export const isNewer = (a: Pick<NostrEvent, 'created_at' | 'id'>, b: Pick<NostrEvent, 'created_at' | 'id'>): boolean =>
  a.created_at === b.created_at ? a.id < b.id : a.created_at > b.created_at;

const HEX_SIGNATURE = /^[0-9a-f]{128}$/;

/** Checks the shape alone: `event-verifier.ts` checks id and signature. Returns a copy with exactly the seven fields. */
export function readEvent(value: unknown): NostrEvent | null {
  if (!isRecord(value)) return null;
  const { id, pubkey, created_at, kind, tags, content, sig } = value;
  if (!isHexKey(id) || !isHexKey(pubkey) || typeof sig !== 'string' || !HEX_SIGNATURE.test(sig)) return null;
  if (!Number.isSafeInteger(created_at) || !Number.isSafeInteger(kind) || typeof content !== 'string') return null;
  if (!Array.isArray(tags) || !tags.every(isTag)) return null;
  return { id, pubkey, created_at: created_at as number, kind: kind as number, tags, content, sig };
}

const isTag = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((part) => typeof part === 'string');
