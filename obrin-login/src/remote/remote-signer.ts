import { toBase64url, wipe } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { untilAborted } from '../../../lib/flow/until-aborted.ts';
import { type NostrEvent, readEvent, type UnsignedEvent } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { runInBoundary, type SignerEffectBoundary } from '../effect-boundary.ts';
import { LOGIN_PROOF_KIND } from '../login-proof.ts';
import type { PeerEncryption, Signer } from '../signer.ts';
import type { Nip46Client } from './nip46-client.ts';
import type { Nip46RequestGuard, RemoteSignerOperations } from './remote-types.ts';
import { withRelays } from './signer-links.ts';
import { switchRelays } from './switch-relays.ts';

/**
 * For a person who lets a new program in: they may first have to find their phone. A link's secret serves only once, so
 * whoever is too late needs another link.
 */
export const INTRODUCTION_MS = 60_000;

/** What the person approves while they stand at a door, by its kind. Nobody answers a request to join after its time. */
const APPROVED_BY_HAND_MS: Readonly<Record<number, number>> = {
  [LOGIN_PROOF_KIND]: INTRODUCTION_MS,
  [KINDS.CREDENTIAL]: INTRODUCTION_MS,
  [KINDS.INVITATION_REQUEST]: 90_000,
};

/** Whoever signs out need not wait for a signer that is switched off. */
const LOGOUT_MS = 1_500;

export type RemoteSignerParts = {
  /** Owned: closed with the signer. */
  readonly client: Nip46Client;
  readonly pubkey: string;
  /** By which the signer was found. */
  readonly link: string;
  readonly clientSecretKey: Uint8Array;
};

type EncryptionMethod = `nip${'04' | '44'}_${'encrypt' | 'decrypt'}`;

/** Every use of the person's key is a question to the signer, which may ask the person. */
export function remoteSigner({ client, pubkey, link, clientSecretKey: given }: RemoteSignerParts): Signer {
  const clientSecretKey = given.slice();

  async function sign(event: UnsignedEvent, guard?: Nip46RequestGuard): Promise<NostrEvent> {
    const timeoutMs = APPROVED_BY_HAND_MS[event.kind];
    return readSigned(await client.request('sign_event', [JSON.stringify(event)], { guard, timeoutMs }));
  }

  const use =
    (method: EncryptionMethod) =>
    (peer: string, text: string, boundary?: SignerEffectBoundary): Promise<string> =>
      runInBoundary(boundary, () => client.request(method, [peer, text]));
  const useGuarded =
    (method: EncryptionMethod) =>
    (peer: string, text: string, guard: Nip46RequestGuard): Promise<string> =>
      runInBoundary(guard, () => client.request(method, [peer, text], { guard }));
  const encryption = (version: '04' | '44'): PeerEncryption => ({
    encrypt: use(`nip${version}_encrypt`),
    decrypt: use(`nip${version}_decrypt`),
  });

  const nip46: RemoteSignerOperations = {
    ping: () => expectAnswer(client, 'ping', 'pong'),
    switchRelays: () => switchRelays(client),
    logout: () => expectAnswer(client, 'logout', 'ack', LOGOUT_MS),
    signEventGuarded(event, guard) {
      const template = templateOf(event, pubkey);
      return runInBoundary(guard, () => sign(template, guard));
    },
    encryptNip44Guarded: useGuarded('nip44_encrypt'),
    decryptNip44Guarded: useGuarded('nip44_decrypt'),
    async provisionRendezvous(index, nonce, expiry) {
      if (!isWholeNumber(index) || index > 0xffff_ffff) throw new Error('invalid-rendezvous-index');
      if (nonce.length !== 16) throw new Error('invalid-rendezvous-nonce');
      if (!isWholeNumber(expiry)) throw new Error('invalid-rendezvous-expiry');
      const params = [publicKeyOf(clientSecretKey), index, toBase64url(nonce), expiry];
      return client.request('brindlecot_provision_rendezvous', params);
    },
  };

  return {
    pubkey,
    method: 'bunker',
    capabilities: { canSignEvents: true, hasNip44: true },
    providerEffectBoundary: 1,
    signEvent(event, signal, boundary) {
      const template = templateOf(event, pubkey);
      return untilAborted(() => runInBoundary(boundary, () => sign(template)), signal);
    },
    nip04: encryption('04'),
    nip44: encryption('44'),
    nip46,
    get connection() {
      return client.moved
        ? { bunkerUri: withRelays(link, client.relays), firstUri: link, clientSecretKey }
        : { bunkerUri: link, clientSecretKey };
    },
    async close() {
      client.close();
      wipe(clientSecretKey);
    },
  };
}

/** Signers sign what they are shown, `pubkey` included. A copy: the caller may change its event meanwhile. */
const templateOf = ({ kind, content, created_at, tags }: UnsignedEvent, pubkey: string) => ({
  pubkey,
  kind,
  content,
  created_at,
  tags: tags.map((tag) => [...tag]),
});

function readSigned(text: string): NostrEvent {
  const event = readEvent(JSON.parse(text));
  if (!event || !verifyEventUncached(event)) {
    throw new Error(`event returned from bunker is improperly signed: ${text}`);
  }
  return event;
}

async function expectAnswer(client: Nip46Client, method: string, expected: string, timeoutMs?: number): Promise<void> {
  const answer = await client.request(method, [], { timeoutMs });
  if (answer !== expected) throw new Error(`result is not ${expected}: ${answer}`);
}

const isWholeNumber = (value: number) => Number.isSafeInteger(value) && value >= 0;
