import { decrypt as decryptNip04, encrypt as encryptNip04 } from 'nostr-tools/nip04';
import { decode } from 'nostr-tools/nip19';
import { decrypt } from 'nostr-tools/nip49';
import { fromHex, wipe } from '../../lib/crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { signEvent } from '../../lib/nostr/event.ts';
import { runInBoundary } from './effect-boundary.ts';
import type { Signer } from './signer.ts';

const HEX_KEY = /^[0-9a-f]{64}$/i;

/** Whether the text is a key under a password (NIP-49). */
export const isEncryptedNsec = (text: string): boolean => text.trim().toLowerCase().startsWith('ncryptsec1');

/** From a pasted `nsec`, 64 hex digits, or an `ncryptsec` with its password. */
export function createLocalSignerFromNsec(text: string, password = ''): Signer {
  const secretKey = readSecretKey(text.trim(), password);
  try {
    return createLocalSigner(secretKey);
  } catch {
    wipe(secretKey);
    throw new Error('invalid-pubkey-from-nsec');
  }
}

/** No failure carries one from a decoder: those quote what was pasted, and failures are shown and logged. */
function readSecretKey(text: string, password: string): Uint8Array {
  if (!text) throw new Error('empty-nsec');
  if (isEncryptedNsec(text)) {
    if (!password) throw new Error('password-required');
    return ofKeyLength(unlessThrown(() => decrypt(text, password), 'wrong-password-or-invalid-ncryptsec'));
  }
  if (HEX_KEY.test(text)) return fromHex(text);
  const entity = text.startsWith('nsec1') ? unlessThrown(() => decode(text), 'invalid-nsec-format') : null;
  if (entity?.type !== 'nsec') throw new Error('invalid-nsec-format');
  return ofKeyLength(entity.data);
}

function unlessThrown<T>(read: () => T, failure: string): T {
  try {
    return read();
  } catch {
    throw new Error(failure);
  }
}

function ofKeyLength(bytes: Uint8Array): Uint8Array {
  if (bytes.length === 32) return bytes;
  wipe(bytes);
  throw new Error('invalid-nsec-length');
}

/** Keeps the key in this page's memory, owns it, and wipes it when closed. A wiped key is no valid key: nothing works on. */
function createLocalSigner(secretKey: Uint8Array): Signer {
  const withPeer = (peer: string, run: (key: Uint8Array) => string) => {
    const key = conversationKey(secretKey, peer);
    try {
      return run(key);
    } finally {
      wipe(key);
    }
  };
  return {
    pubkey: publicKeyOf(secretKey),
    method: 'nsec',
    capabilities: { canSignEvents: true, hasNip44: true },
    providerEffectBoundary: 1,
    async signEvent({ kind, created_at, tags, content }, _signal, boundary) {
      // The boundary may take its time, in which the caller could change its event.
      const event = { kind, created_at, tags: tags.map((tag) => [...tag]), content };
      return runInBoundary(boundary, async () => signEvent(event, secretKey));
    },
    nip04: {
      encrypt: (peer, text, boundary) => runInBoundary(boundary, async () => encryptNip04(secretKey, peer, text)),
      decrypt: (peer, payload, boundary) => runInBoundary(boundary, async () => decryptNip04(secretKey, peer, payload)),
    },
    nip44: {
      encrypt: (peer, text, boundary) =>
        runInBoundary(boundary, async () => withPeer(peer, (key) => encryptNip44(text, key))),
      decrypt: (peer, payload, boundary) =>
        runInBoundary(boundary, async () => withPeer(peer, (key) => decryptNip44(payload, key))),
    },
    async close() {
      wipe(secretKey);
    },
  };
}
