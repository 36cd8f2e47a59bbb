import { isHexKey, isRecord } from '../check.ts';
import { fromHex, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';

/** The signed record of NIP-01, in which everything of this program travels. */
export type NostrEvent = {
  readonly id: string;
  readonly pubkey: string;
  /** Whole seconds. */
  readonly created_at: number;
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
  readonly since?: number;
  readonly until?: number;
  readonly limit?: number;
  /** Words to look for, on relays that can (NIP-50). */
  readonly search?: string;
  readonly [tag: `#${string}`]: readonly string[] | undefined;
};

/** Who signs for a person or a device. A signer may fail, ask the person, or change fields: callers check what it gives. */
export type EventSigner = {
  readonly pubkey: string;
  signEvent(event: UnsignedEvent, signal?: AbortSignal): Promise<NostrEvent>;
};

export function eventId(event: Omit<NostrEvent, 'id' | 'sig'>): string {
  const { pubkey, created_at, kind, tags, content } = event;
  return toHex(sha256(JSON.stringify([0, pubkey, created_at, kind, tags, content])));
}

/** Tests hand in `randomness` of zeros to get the same signature each time. */
export function signEvent(event: UnsignedEvent, secretKey: Uint8Array, randomness?: Uint8Array): NostrEvent {
  const { kind, created_at, tags, content } = event;
  const whole = { pubkey: publicKeyOf(secretKey), created_at, kind, tags, content };
  const id = eventId(whole);
  return { id, ...whole, sig: signDigest(fromHex(id), secretKey, randomness) };
}

/** Relays pass these on and keep none of them. */
export const isEphemeralKind = (kind: number): boolean => kind >= 20_000 && kind < 30_000;

/** The first value of a tag. */
export const tagValue = (event: Pick<NostrEvent, 'tags'>, name: string): string | undefined =>
  event.tags.find((tag) => tag[0] === name)?.[1];

/** Of two lists or profiles of one person, the one that holds (NIP-01): the later one, or in the same second the smaller id. */
export const isNewer = (a: Pick<NostrEvent, 'created_at' | 'id'>, b: Pick<NostrEvent, 'created_at' | 'id'>): boolean =>
  a.created_at === b.created_at ? a.id < b.id : a.created_at > b.created_at;

const HEX_SIGNATURE = /^[0-9a-f]{128}$/;

/** The shape alone: id and signature are checked by `event-verifier.ts`. Gives a copy of exactly the seven fields. */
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
