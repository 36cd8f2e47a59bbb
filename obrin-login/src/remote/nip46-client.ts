import { wipe } from '../../../lib/crypto/bytes.ts';
import { conversationKey } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { every, nowSeconds } from '../../../lib/flow/clock.ts';
import { runGuarded } from '../../../lib/flow/listeners.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { isCurrent, publishWhileCurrent } from './nip46-guarded-publish.ts';
import { NIP46_KIND, openAnswer, SIGNER_REFUSAL, type SignerKeys, sealMessage } from './nip46-messages.ts';
import type { Nip46RequestGuard, NostrConnectStatus, RemoteSignerOptions } from './remote-types.ts';
import type { SignerPointer } from './signer-links.ts';
import { SignerRelays } from './signer-relays.ts';

type RequestGuard = Pick<Nip46RequestGuard, 'current' | 'openSocket'>;

type RequestOptions = {
  readonly guard?: RequestGuard | undefined;
  /** In place of the client's own limit. */
  readonly timeoutMs?: number | undefined;
};

type PendingRequest = {
  readonly method: string;
  readonly guard: RequestGuard | undefined;
  resolve(result: string): void;
  reject(failure: Error): void;
  stopTimer: () => void;
  /** The signer asked for an approval in a web page, and the person was told. */
  challenged: boolean;
};

const REQUEST_MS = 15_000;
/** A person who must approve in a web page first may have to sign in there. */
const APPROVAL_MS = 300_000;
/** How soon a request ends whose caller lost interest. */
const GUARD_LOOK_MS = 25;
/** The signer's clock may be behind ours. */
const CLOCK_TOLERANCE_SECONDS = 60;
/** An answer may still be under way on the relays that the signer has left. */
const OVERLAP_MS = 5_000;

/**
 * What an honest signer never answers with an empty text. Taken for a success, it would replace a stored record by nothing.
 */
const NEVER_EMPTY: readonly string[] = ['nip04_encrypt', 'nip44_encrypt', 'nip44_decrypt'];

const NO_LONGER_CURRENT = 'nip46-request-no-longer-current';

/** Asks one remote signer (NIP-46), over its relays. Answers find their request by its id, in whatever order they come. */
export class Nip46Client {
  readonly #options: RemoteSignerOptions;
  readonly #keys: SignerKeys;
  readonly #clientPubkey: string;
  readonly #pending = new Map<string, PendingRequest>();
  readonly #since: number;
  readonly #idPrefix: string;
  readonly #firstRelays: readonly string[];
  #serial = 0;
  #relays: readonly string[];
  #reached: SignerRelays;
  #closeFormer = () => {};
  #closed = false;

  constructor(signer: SignerPointer, options: RemoteSignerOptions) {
    const { requestTimeoutMs = REQUEST_MS, relays, clientSecretKey } = options;
    if (!(requestTimeoutMs > 0 && Number.isFinite(requestTimeoutMs))) throw new Error('invalid-request-timeout');
    const secretKey = clientSecretKey.slice();
    this.#options = options;
    this.#keys = { secretKey, peer: signer.pubkey, conversationKey: conversationKey(secretKey, signer.pubkey) };
    this.#clientPubkey = publicKeyOf(secretKey);
    this.#since = nowSeconds(relays.clock) - CLOCK_TOLERANCE_SECONDS;
    this.#idPrefix = relays.random().toString(36).slice(2);
    this.#firstRelays = this.#relays = signer.relays;
    this.#reached = this.#reach(signer.relays);
  }

  /** Where the signer is spoken to now. */
  get relays(): readonly string[] {
    return this.#relays;
  }

  /** Whether it is spoken to elsewhere than its link says. */
  get moved(): boolean {
    return this.#relays !== this.#firstRelays;
  }

  /** Resolves with the signer's answer as it is. With a guard, nothing leaves and nothing is given once it is not current. */
  async request(
    method: string,
    params: readonly unknown[],
    { guard, timeoutMs }: RequestOptions = {},
  ): Promise<string> {
    if (this.#closed) throw new Error('this signer is not open anymore, create a new one');
    if (guard && !isCurrent(guard)) throw new Error(NO_LONGER_CURRENT);
    const { clock } = this.#options.relays;
    const id = `${this.#idPrefix}-${++this.#serial}`;
    const event = sealMessage({ id, method, params }, this.#keys, nowSeconds(clock));
    const answer = new Promise<string>((resolve, reject) => {
      this.#pending.set(id, { method, guard, resolve, reject, stopTimer: () => {}, challenged: false });
    });
    this.#allow(id, timeoutMs ?? this.#options.requestTimeoutMs ?? REQUEST_MS, `nip46-${method}-timeout`);
    this.#tell({ type: 'request-sent', phase: 'request', method, requestId: id });

    const ended = new AbortController();
    const publication = guard
      ? publishWhileCurrent(event, this.#relays, guard, clock, ended.signal)
      : this.#reached.publish(event);
    const published = publication.catch(() => this.#fail(id, `nip46-${method}-publish-failed`, 'publish'));
    const stopLooking = guard && every(clock, GUARD_LOOK_MS, () => this.#checkCurrent(id));
    try {
      return await answer;
    } finally {
      stopLooking?.();
      ended.abort();
      if (guard) await published;
    }
  }

  /** Speaks to the signer on these relays from now on. */
  moveTo(relays: readonly string[]): void {
    if (this.#closed) return;
    this.#closeFormer();
    const former = this.#reached;
    const stop = this.#options.relays.clock.later(() => this.#closeFormer(), OVERLAP_MS);
    this.#closeFormer = () => {
      stop();
      former.close();
    };
    this.#relays = relays;
    this.#reached = this.#reach(relays);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(new Error('bunker-closed'));
    this.#closeFormer();
    this.#reached.close();
    wipe(this.#keys.secretKey);
    wipe(this.#keys.conversationKey);
  }

  #reach(urls: readonly string[]): SignerRelays {
    return new SignerRelays({
      ...this.#options.relays,
      urls,
      filter: { kinds: [NIP46_KIND], authors: [this.#keys.peer], '#p': [this.#clientPubkey], since: this.#since },
      onEvent: (event) => this.#receive(event),
      onStatus: (status) => this.#tell(status),
    });
  }

  #receive({ pubkey, content }: NostrEvent): void {
    // Both sides seal with the same key: only the author tells an answer from a request of ours that came back.
    if (this.#closed || pubkey !== this.#keys.peer) return;
    const answer = openAnswer(content, this.#keys.conversationKey);
    const pending = answer && this.#pending.get(answer.id);
    if (!pending || !this.#checkCurrent(answer.id)) return;
    const { id, result = '', error } = answer;
    if (result === 'auth_url') {
      this.#challenge(id, pending, error ?? '');
      return;
    }
    const { method } = pending;
    this.#tell({ type: 'response-received', phase: 'response', method, requestId: id });
    if (error !== undefined) this.#fail(id, error, 'response', SIGNER_REFUSAL);
    else if (result === '' && NEVER_EMPTY.includes(method)) this.#fail(id, `nip46-${method}-empty`, 'response');
    else this.#take(id)?.resolve(result);
  }

  /** The signer wants the person to approve in a web page. Its answer to the request comes after that. */
  #challenge(id: string, pending: PendingRequest, address: string): void {
    const { onauth } = this.#options;
    const { method } = pending;
    const url = URL.canParse(address) ? new URL(address) : null;
    const usable = url && /^https?:$/.test(url.protocol);
    if (!usable || !onauth) {
      this.#fail(id, usable ? 'nip46-auth-required' : 'nip46-auth-url-invalid', 'response');
      return;
    }
    if (pending.challenged) return;
    pending.challenged = true;
    this.#allow(id, APPROVAL_MS, `nip46-${method}-auth-timeout`);
    this.#tell({ type: 'auth-url', phase: 'response', method, requestId: id, authUrl: url.href });
    try {
      onauth(url.href);
    } catch (error) {
      console.warn('[obrin-login] The approval page could not be shown:', error);
    }
  }

  /** Gives the request so long from now on. */
  #allow(id: string, timeoutMs: number, message: string): void {
    const pending = this.#pending.get(id);
    if (!pending) return;
    pending.stopTimer();
    pending.stopTimer = this.#options.relays.clock.later(() => {
      const error = new Error(message);
      this.#take(id)?.reject(error);
      this.#tell({
        type: 'timeout',
        phase: 'request',
        method: pending.method,
        requestId: id,
        timeoutMs,
        message,
        error,
      });
    }, timeoutMs);
  }

  /** Whether somebody still wants the answer. Ends the request otherwise. */
  #checkCurrent(id: string): boolean {
    const guard = this.#pending.get(id)?.guard;
    if (!guard || isCurrent(guard)) return true;
    this.#take(id)?.reject(new Error(NO_LONGER_CURRENT));
    return false;
  }

  #fail(id: string, message: string, phase: 'publish' | 'response', name = 'Error'): void {
    const pending = this.#take(id);
    if (!pending) return;
    const error = Object.assign(new Error(message), { name });
    this.#tell({ type: 'error', phase, method: pending.method, requestId: id, message, error });
    pending.reject(error);
  }

  #take(id: string): PendingRequest | undefined {
    const pending = this.#pending.get(id);
    pending?.stopTimer();
    this.#pending.delete(id);
    return pending;
  }

  #tell(step: NostrConnectStatus): void {
    const status: NostrConnectStatus = {
      ...step,
      clientPubkey: this.#clientPubkey,
      signerPubkey: this.#keys.peer,
      relays: [...this.#relays],
      timestamp: this.#options.relays.clock.nowMs(),
    };
    runGuarded(() => this.#options.onStatus?.(status), 'obrin-login');
  }
}
