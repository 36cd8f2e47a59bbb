import { createHash, webcrypto } from 'node:crypto';
import { decrypt, encrypt, getConversationKey } from 'nostr-tools/nip44';
import { finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import type { NostrEvent } from '../lib/nostr/event.ts';

type Contact = Readonly<Record<string, unknown>>;

/** A signer application of another maker that shares contacts with programs. It writes with libraries of its own. */
export class ContactsSigner {
  readonly grantId = 'a1'.repeat(16);
  readonly #personKey: Uint8Array;
  readonly #railKey: Uint8Array;

  constructor(personKey: Uint8Array, railKey: Uint8Array) {
    this.#personKey = personKey;
    this.#railKey = railKey;
  }

  /** Grants what a link asks for, or less. */
  answer(uri: string, now: number, granted?: readonly string[]): NostrEvent {
    const asked = new URL(uri).searchParams;
    const challenge = asked.get('challenge') ?? '';
    const text = {
      v: 2,
      challenge,
      grantId: this.grantId,
      railPubkey: getPublicKey(this.#railKey),
      projectionTag: this.#tag('proj'),
      proposalTag: '0'.repeat(32),
      relay: asked.get('relay'),
      grantedCapabilities: granted ?? asked.get('caps')?.split(','),
      maxStalenessSeconds: 86_400,
    };
    const content = this.#seal(JSON.stringify(text));
    const tags = [['p', getPublicKey(this.#personKey)]];
    return finalizeEvent({ kind: 21_237, created_at: now, tags, content }, this.#railKey);
  }

  /** A new copy of the contacts. */
  async share(contacts: readonly Contact[], now: number, more: Contact = {}): Promise<NostrEvent> {
    const scopes = ['obrin.contacts.read:directory', 'obrin.contacts.blocks.read'];
    const frontier = { maxClock: 1, opCount: 1, publishedAt: now, deviceId: 'd'.repeat(32) };
    const times = { issuedAt: now, expiresAt: now + 86_400 };
    const projection = { v: 2, grantId: this.grantId, scopes, ...times, frontier, contacts, ...more };
    const text = new TextEncoder().encode(JSON.stringify(projection));
    const plain = new Uint8Array(4096);
    new DataView(plain.buffer).setUint32(0, text.length);
    plain.set(text, 4);
    const [raw, iv] = [32, 12].map((length) => webcrypto.getRandomValues(new Uint8Array(length))) as [
      Uint8Array<ArrayBuffer>,
      Uint8Array<ArrayBuffer>,
    ];
    const key = await webcrypto.subtle.importKey('raw', raw, 'AES-GCM', false, ['encrypt']);
    const ct = await webcrypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain);
    const text64 = (bytes: Uint8Array | ArrayBuffer) => Buffer.from(bytes as Uint8Array).toString('base64');
    const envelope = { v: 2, k: this.#seal(text64(raw)), iv: text64(iv), ct: text64(ct), b: plain.length };
    const tags = [['d', this.#tag('proj')]];
    return finalizeEvent({ kind: 30_078, created_at: now, tags, content: JSON.stringify(envelope) }, this.#railKey);
  }

  /** Reads what the person's programs propose. */
  readProposals(batch: NostrEvent): readonly Contact[] {
    return JSON.parse(decrypt(batch.content, getConversationKey(this.#railKey, batch.pubkey))).proposals;
  }

  /** Opens texts that were sealed to the person, as their own signer does. */
  open = (author: string, payload: string): string => decrypt(payload, getConversationKey(this.#personKey, author));

  #seal = (text: string) => encrypt(text, getConversationKey(this.#railKey, getPublicKey(this.#personKey)));
  #tag = (purpose: string) =>
    createHash('sha256').update(`obrin:contacts:${purpose}:${this.grantId}`).digest('hex').slice(0, 32);
}
