import { hexToBytes } from '@noble/hashes/utils.js';
import type { Event } from 'nostr-tools/core';
import { decrypt, encrypt, getConversationKey } from 'nostr-tools/nip44';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { WebSocket } from 'ws';
import { handOutRendezvousKey } from './rendezvous.ts';
import { certificate } from './tls.ts';

type Answer = { readonly result?: string | null; readonly error?: string };
type Asked = { readonly id: string; readonly method: string; readonly params: readonly string[] };

export type RemoteSignerOptions = {
  /** The relays on which the signer listens. */
  readonly relays: readonly string[];
  /** The person's secret key, in hex. The signer has a key of its own. */
  readonly personKey: string;
  /** The signer's own secret key. Without one it is new. */
  readonly ownKey?: string;
  /**
   * Plays faults: gives another answer, null for none, and undefined lets the signer answer as it should. It may take its time,
   * and reply with something else before.
   */
  readonly play?: (asked: Asked, reply: (answer: Answer) => Promise<void>) => Played | Promise<Played>;
};

type Played = Answer | null | undefined;

const KIND = 24133;

/**
 * A signer of another maker: it speaks NIP-46 with libraries of its own. As the standard advises, it takes a secret only once
 * and leaves everybody unanswered who has not connected.
 */
export class RemoteSigner {
  readonly personPubkey: string;
  readonly pubkey: string;
  /** For programs to connect by. */
  readonly link: string;
  /** The methods it was asked for, in order. */
  readonly asked: string[] = [];
  /** The programs that may ask. */
  readonly known = new Set<string>();

  readonly #options: RemoteSignerOptions;
  readonly #ownKey: Uint8Array;
  readonly #personKey: Uint8Array;
  readonly #sockets = new Map<string, Promise<WebSocket>>();
  #secret: string | null = crypto.randomUUID();

  constructor(options: RemoteSignerOptions) {
    this.#options = options;
    this.#ownKey = options.ownKey ? hexToBytes(options.ownKey) : generateSecretKey();
    this.#personKey = hexToBytes(options.personKey);
    this.pubkey = getPublicKey(this.#ownKey);
    this.personPubkey = getPublicKey(this.#personKey);
    const relays = options.relays.map((relay) => `relay=${encodeURIComponent(relay)}`).join('&');
    this.link = `bunker://${this.pubkey}?${relays}&secret=${this.#secret}`;
  }

  /** Resolves when it listens. */
  async start(): Promise<this> {
    await Promise.all(this.#options.relays.map((relay) => this.#listen(relay)));
    return this;
  }

  /** Reads a program's own `nostrconnect:` link, as a person lets it do, and answers it. */
  async scan(link: string, secret = new URL(link).searchParams.get('secret')): Promise<void> {
    const client = new URL(link).host;
    const relays = new URL(link).searchParams.getAll('relay');
    await Promise.all(relays.map((relay) => this.#listen(relay)));
    this.known.add(client);
    await this.#send(client, { id: crypto.randomUUID(), result: secret });
  }

  async close(): Promise<void> {
    for (const socket of this.#sockets.values()) (await socket).terminate();
  }

  #listen(relay: string): Promise<WebSocket> {
    const kept = this.#sockets.get(relay);
    if (kept) return kept;
    const opened = new Promise<WebSocket>((resolve, reject) => {
      const socket = new WebSocket(relay, { ca: certificate().cert });
      socket.on('error', reject);
      socket.on('open', () => socket.send(JSON.stringify(['REQ', 'asked', { kinds: [KIND], '#p': [this.pubkey] }])));
      socket.on('message', (data) => {
        const [type, , event] = JSON.parse(String(data));
        if (type === 'EOSE') resolve(socket);
        if (type === 'EVENT') void this.#receive(event);
      });
    });
    this.#sockets.set(relay, opened);
    return opened;
  }

  async #receive(event: Event): Promise<void> {
    const asked: Asked = JSON.parse(decrypt(event.content, getConversationKey(this.#ownKey, event.pubkey)));
    this.asked.push(asked.method);
    const reply = (answer: Answer) => this.#send(event.pubkey, { id: asked.id, ...answer });
    const played = await this.#options.play?.(asked, reply);
    const answer = played === undefined ? this.#answer(event.pubkey, asked) : played;
    if (answer) await reply(answer);
  }

  #answer(client: string, { method, params }: Asked): Answer | null {
    if (method === 'connect') return this.#connect(client, params[1]);
    if (!this.known.has(client)) return null;
    const [first = '', second = ''] = params;
    const key = () => getConversationKey(this.#personKey, first);
    switch (method) {
      case 'get_public_key':
        return { result: this.personPubkey };
      case 'sign_event':
        return { result: JSON.stringify(finalizeEvent(JSON.parse(first), this.#personKey)) };
      case 'nip44_encrypt':
        return { result: encrypt(second, key()) };
      case 'nip44_decrypt':
        return { result: decrypt(second, key()) };
      case 'brindlecot_provision_rendezvous':
        return { result: this.#handOut(params) };
      case 'ping':
        return { result: 'pong' };
      case 'logout':
        this.known.delete(client);
        return { result: 'ack' };
      default:
        return { error: 'unsupported method' };
    }
  }

  #handOut([device = '', index, nonce = '', expiry]: readonly string[]): string {
    return handOutRendezvousKey({
      personKey: this.#personKey,
      device,
      index: Number(index),
      nonce,
      expiry: Number(expiry),
    });
  }

  #connect(client: string, secret: string | undefined): Answer | null {
    if (secret !== this.#secret) return null;
    this.#secret = null;
    this.known.add(client);
    return { result: 'ack' };
  }

  async #send(client: string, message: Answer & { readonly id: string }): Promise<void> {
    const content = encrypt(JSON.stringify(message), getConversationKey(this.#ownKey, client));
    const created_at = Math.floor(Date.now() / 1000);
    const event = finalizeEvent({ kind: KIND, created_at, tags: [['p', client]], content }, this.#ownKey);
    for (const socket of this.#sockets.values()) (await socket).send(JSON.stringify(['EVENT', event]));
  }
}
