import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { EventSigner, NostrEvent, UnsignedEvent } from './event.ts';
import type { OpenSocket, RelaySocket } from './relay-client.ts';
import { normalizeRelayUrl } from './relay-url.ts';
import { OtherEventError, signExactly } from './sign-exactly.ts';
import { readFrame } from './sockets/frame.ts';
import { CLOSED, LOST, OPEN, OwnSocket } from './sockets/own-socket.ts';

/** The identity with which this device authenticates at one relay. */
export type RelayIdentity = EventSigner & {
  /** For the relay of a home node: the room, and whether the device belongs to it or asks to be admitted. */
  readonly node?: { readonly room: string; readonly mode: 'room' | 'ask' };
};

export type AuthenticationNeeds = {
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  /** The time limit from the connection to the relay's yes. It includes the time in which the person approves. */
  readonly deadlineMs: number;
  /** Returns the same object for as long as the identity is the same. Null for a relay at which the pool does not authenticate. */
  identityFor(url: string): RelayIdentity | null;
  /** Whether the pool still wants this connection. */
  isCurrent(url: string): boolean;
  /** Called with the sentence that is shown for the relay. */
  onFailure(url: string, text: string): void;
};

/** The relay has not refused the person: the person or the relay may have been away. */
export const AUTHENTICATION_TIMED_OUT = 'Relay authentication timed out; retry to try again';

const NOT_APPROVED = 'Relay authentication was not approved; retry to try again';
const RELAY_AUTHENTICATION = 22242;
const GIFT_WRAP = 1059;
/** Some relays authenticate only readers of private messages. All others have asked by this time. */
const UNASKED_MS = 1_000;
const OWN_MESSAGES = 'own-messages';
const LONGEST_CHALLENGE = 1024;
const LONGEST_MESSAGE = 264_192;
const AUTHENTICATION_FAILED = 4003;

/**
 * A connection that counts as open only once the relay knows the person (NIP-42). Until then the relay gets no request, except
 * one that makes it authenticate. Without an identity for the relay it is an ordinary connection.
 */
export class AuthenticatingRelaySocket extends OwnSocket {
  readonly url: string;
  readonly #needs: AuthenticationNeeds;
  readonly #identity: RelayIdentity | null;
  #socket: RelaySocket | null = null;
  #challenge: string | null = null;
  /** The id of the event that answers the challenge, once it was sent. */
  #answer: string | null = null;
  /** The request for the person's own messages, which makes the relay authenticate, is open. */
  #isQuestioned = false;
  #stopDeadline = () => {};
  #stopWaiting = () => {};

  constructor(url: string, needs: AuthenticationNeeds) {
    super();
    this.url = normalizeRelayUrl(url);
    this.#needs = needs;
    this.#identity = needs.identityFor(this.url);
    if (!needs.isCurrent(this.url)) {
      queueMicrotask(() => this.#finish('Connection cancelled'));
      return;
    }
    try {
      this.#socket = needs.openSocket(url);
    } catch {
      queueMicrotask(() => this.#finish('Connection failed'));
      return;
    }
    this.#listen(this.#socket);
  }

  send(frame: string): void {
    if (!this.#current) this.close();
    else if (this.readyState !== OPEN) throw new Error('Relay is not authenticated or connected');
    else this.#socket?.send(frame);
  }

  close(code?: number, reason?: string): void {
    this.#finish(reason || 'Connection cancelled', code ?? 1000);
    this.#socket?.close(code, reason);
  }

  get #current(): boolean {
    const { identityFor, isCurrent } = this.#needs;
    return this.readyState !== CLOSED && isCurrent(this.url) && identityFor(this.url) === this.#identity;
  }

  #listen(socket: RelaySocket): void {
    socket.onopen = () => {
      if (!this.#current) this.close();
      else if (!this.#identity) this.#open();
      else this.#await(this.#identity);
    };
    socket.onmessage = ({ data }) => {
      if (!this.#current) this.close();
      else if (!this.#identity) this.tell('message', { data });
      else this.#receive(data, this.#identity);
    };
    socket.onerror = () => {
      if (this.readyState !== CLOSED) this.tell('error');
    };
    socket.onclose = ({ code, reason }) => this.#finish(reason || 'Connection closed', code);
  }

  #await({ pubkey, node }: RelayIdentity): void {
    const { clock, deadlineMs } = this.#needs;
    const late = () => this.#fail(AUTHENTICATION_TIMED_OUT);
    this.#stopDeadline = clock.later(late, deadlineMs);
    // a home node hangs up on strangers who send a request
    if (!node) this.#stopWaiting = clock.later(() => this.#askForOwnMessages(pubkey), UNASKED_MS);
  }

  #askForOwnMessages(pubkey: string): void {
    if (!this.#current) {
      this.close();
      return;
    }
    this.#isQuestioned = true;
    const own = { kinds: [GIFT_WRAP], '#p': [pubkey], limit: 1 };
    this.#socket?.send(JSON.stringify(['REQ', OWN_MESSAGES, own]));
  }

  #open(): void {
    this.#stopDeadline();
    if (this.#isQuestioned) this.#socket?.send(JSON.stringify(['CLOSE', OWN_MESSAGES]));
    this.readyState = OPEN;
    this.tell('open');
  }

  #receive(data: unknown, identity: RelayIdentity): void {
    if (typeof data !== 'string' || data.length > LONGEST_MESSAGE) {
      this.#fail('Invalid relay authentication response');
      return;
    }
    const frame = readFrame(data);
    if (!frame) this.#fail('Invalid relay response');
    else if (frame[0] === 'AUTH') this.#challenged(frame, identity);
    else if (this.readyState === OPEN) this.tell('message', { data });
    else if (frame[0] === 'CLOSED' && frame[1] === OWN_MESSAGES) this.#isQuestioned = false;
    else if (frame[0] === 'OK' && this.#answer !== null && frame[1] === this.#answer) this.#judged(frame);
  }

  #challenged(frame: readonly unknown[], identity: RelayIdentity): void {
    const challenge = frame[1];
    if (frame.length !== 2 || typeof challenge !== 'string' || !challenge || challenge.length > LONGEST_CHALLENGE) {
      this.#fail('Invalid relay authentication challenge');
    } else if (this.#challenge === null) {
      this.#stopWaiting();
      this.#challenge = challenge;
      void this.#authenticate(challenge, identity);
    } else if (this.#challenge !== challenge || this.readyState === OPEN) {
      this.#fail('Relay authentication challenge changed; reconnect to try again');
    }
  }

  async #authenticate(challenge: string, identity: RelayIdentity): Promise<void> {
    const template = this.#template(challenge, identity);
    let event: NostrEvent;
    try {
      event = await signExactly(identity, template, 'Signer returned an invalid relay authentication event');
    } catch (error) {
      if (this.#current) this.#fail(error instanceof OtherEventError ? error.message : NOT_APPROVED);
      return;
    }
    if (!this.#current) return;
    this.#answer = event.id;
    this.#socket?.send(JSON.stringify(['AUTH', event]));
  }

  #template(challenge: string, { node }: RelayIdentity): UnsignedEvent {
    const tags = [
      ['relay', this.url],
      ['challenge', challenge],
    ];
    if (node) tags.push(['room', node.room], ['mode', node.mode]);
    return { kind: RELAY_AUTHENTICATION, created_at: nowSeconds(this.#needs.clock), tags, content: '' };
  }

  #judged(frame: readonly unknown[]): void {
    if (frame.length === 4 && frame[2] === true && typeof frame[3] === 'string') this.#open();
    else this.#fail('Relay refused this authentication key');
  }

  #fail(text: string): void {
    if (this.readyState === CLOSED) return;
    this.#needs.onFailure(this.url, text);
    this.#finish(text, AUTHENTICATION_FAILED);
    this.#socket?.close();
  }

  #finish(reason: string, code = LOST): void {
    if (this.readyState === CLOSED) return;
    this.readyState = CLOSED;
    this.#stopDeadline();
    this.#stopWaiting();
    this.tellClose(code, reason);
  }
}
