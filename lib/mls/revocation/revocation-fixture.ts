/*
 * Supplies the fixed people, times and signed records on which the revocation tests build. Every
 * key comes from one byte repeated 32 times, so a test can name a person by number: 1 is Ann, 2
 * her lost device, 3 Kay and 4 Ann's other device. The builders give records that fit together,
 * and some take changes for the case under test.
 */
import { toHex } from '../../crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { boxEventsUrl } from '../../device-link/card.ts';
import { GRANT_KIND } from '../../device-link/grant-event.ts';
import type { SealingSigner } from '../../gift-wrap/seal-copy.ts';
import { signEvent } from '../../nostr/event.ts';
import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { type GrantHolder, qmlsGrantTemplate, type SavedQmlsGrant } from './grant-record.ts';

export const T = 1_767_225_600;
export const WEEK = 604_800;

export const repeated = (byte: number): Uint8Array => new Uint8Array(32).fill(byte);
/** A name of 64 digits that belongs to no key. */
export const id = (byte: number): string => toHex(repeated(byte));

/**
 * Unlike `id`, this gives a real public key: `keyOf(1)` belongs to the secret `repeated(1)`,
 * whereas `id(1)` is just that byte in hex.
 */
const keyOf = (byte: number): string => publicKeyOf(repeated(byte));
/** Ann has lost a device, and asks Kay, who keeps the home server. */
export const [ann, lostDevice, kay, otherDevice] = [keyOf(1), keyOf(2), keyOf(3), keyOf(4)] as const;
export const node = 'ea4a6c63e29c520abef5507b132ec5f9954776aebebe7b92421eea691446d22c';
export const box = { eventUrl: boxEventsUrl(Uint8Array.from(Buffer.from(node, 'hex'))), routeId: 'home' };

export const signerOf = (byte: number): SealingSigner => ({
  pubkey: keyOf(byte),
  // The conversation key is the same from both ends, so a test opens the text with the reader's
  // secret and this signer's public key.
  encrypt: async (reader, text) => encryptNip44(text, conversationKey(repeated(byte), reader)),
  signEvent: async (event) => signEvent(event, repeated(byte)),
});

/** Kay lets Ann's other device leave requests on the home server. */
export function permissionWith(changes: Readonly<Record<string, string>> = {}, createdAt = T) {
  // Changes come last, so they replace a default or add a tag. The event is signed afterwards and
  // its signature covers them.
  const tags = {
    t: 'keeper-inbox-deposit',
    server: box.eventUrl,
    device: otherDevice,
    grant: 'ab'.repeat(16),
    expiration: String(T + WEEK),
    status: 'active',
    ...changes,
  };
  return signEvent({ kind: GRANT_KIND, created_at: createdAt, tags: Object.entries(tags), content: '' }, repeated(3));
}

/** Kay lets a device of Ann's use the home server. */
export function grantFor(device: string, grantId = 'ab'.repeat(16)): SavedQmlsGrant {
  // Issuer and signing key must agree: `kay` is the public key of byte 3, which signs both events
  // below. The revocation is signed ahead, dated one second after the active grant, while the
  // state stays active.
  const holder: GrantHolder = { node, issuer: kay, persona: ann, device, grantId, expiration: T + WEEK };
  return {
    ...holder,
    version: 1,
    box,
    rooms: [{ session: id(41), name: 'Garden', leaf: id(5) }],
    revokeAfter: null,
    state: 'active',
    active: signEvent(qmlsGrantTemplate(holder, 'active', T), repeated(3)),
    revocation: signEvent(qmlsGrantTemplate(holder, 'revoked', T + 1), repeated(3)),
  };
}

/**
 * Without changes this is the lost device on the same leaf, `id(5)`, that `grantFor` lists for its
 * room.
 */
export const memberWith = (changes: Partial<GroupMember> = {}): GroupMember => ({
  leafId: id(5),
  identity: ann,
  device: lostDevice,
  homeBox: node,
  bindingExpiresAt: T + WEEK,
  own: false,
  pending: false,
  ...changes,
});

/** One person's objects, without a witness. */
export function createMemoryTurn() {
  const objects = new Map<string, Uint8Array>();
  const turn: PersonaTransaction = {
    installation: id(21),
    // Bytes are copied on the way in and out, so a caller that alters its array does not alter
    // what is stored. An absent name gives null.
    readVault: async (name) => objects.get(name)?.slice() ?? null,
    putVault: async (name, plain) => void objects.set(name, plain.slice()),
    dropVault: async (name) => void objects.delete(name),
    readSession: async () => null,
    putSession: async () => {},
    dropSession: async () => {},
  };
  // The map is handed out too, so a test can look at or plant stored bytes directly.
  return { turn, objects };
}
