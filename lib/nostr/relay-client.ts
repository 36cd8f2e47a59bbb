import { randomBytes, toHex } from '../crypto/bytes.ts';
import type { Clock } from '../flow/clock.ts';
import { type Filter, type NostrEvent, readEvent } from './event.ts';
import { matchesAny } from './filter.ts';
import { HELD } from './relay-texts.ts';
import { readFrame } from './sockets/frame.ts';

/** What is used of a WebSocket. */
export type RelaySocket = Pick<
  WebSocket,
  'readyState' | 'send' | 'close' | 'onopen' | 'onmessage' | 'onclose' | 'onerror'
>;
export type OpenSocket = (url: string) => RelaySocket;

/** Only `refused` is the relay's own word. After `publish-timeout` and `closed` nobody knows whether it has the event. */
export type FailureKind =
  | 'connect-timeout'
  | 'connect-failed'
  | 'publish-timeout'
  | 'closed'
  | 'refused'
  /** Nobody dialled: the relay is left in peace, or may not be dialled. */
  | 'skipped'
  /** Nothing was sent: the relay asked this device to slow down. */
  | 'held';

const TEXTS = {
  'connect-timeout': 'connection failure: connection timed out',
  'connect-failed': 'connection failure: connection failed',
  'publish-timeout': 'publish timed out',
  closed: 'relay connection closed',
  refused: 'refused without a reason',
  skipped: 'connection skipped by allowConnectingToRelay',
  held: HELD,
} satisfies Record<FailureKind, string>;

export class RelayFailure extends Error {
  override readonly name = 'RelayFailure';
  readonly kind: FailureKind;

  constructor(kind: FailureKind, text: string = TEXTS[kind]) {
    super(text);
    this.kind = kind;
  }
}

export const closedByUs = () => new RelayFailure('closed', 'relay connection closed by us');

export type RequestAnswers = {
  onEvent(event: NostrEvent): void;
  /** Everything that the relay had stored was sent. */
  onStoredEnd(): void;
  /** The relay ended the request and says why, or, without a reason, the connection ended. */
  onClosed(reason?: string): void;
};

type Request = RequestAnswers & { readonly filters: readonly Filter[] };
type Settle = (failure?: RelayFailure) => void;

export type RelayClientNeeds = {
  readonly url: string;
  readonly openSocket: OpenSocket;
  readonly clock: Clock;
  readonly connectMs?: number | undefined;
  onOpen(): void;
  /** The relay did something useful: each event, each end of stored events and each answer to a publication. */
  onAnswer?(): void;
  /** Told the relay's answer to an event: null when it took it, else the reason. */
  onVerdict?(event: NostrEvent, refusal: string | null): void;
  /** What the relay says in words: a notice, or why it refuses. Told before whoever waits for the answer hears of it. */
  onWords?(frame: 'NOTICE' | 'CLOSED' | 'OK', text: string): void;
  /** Once, whoever ended it. */
  onEnd(failure: RelayFailure): void;
};

const CONNECT_MS = 7_000;
const ACKNOWLEDGE_MS = 4_400;
const OPEN = 1;
/** In one request, as widespread relays take them. */
export const MOST_FILTERS = 10;

/** One connection to one relay, from its dialling to its end. Events are of the right shape, but nobody has verified them. */
export class RelayClient {
  /** Whether the relay did anything useful on this connection. */
  answered = false;
  /** On the clock that never goes back, as `dialledAt`; 0 before the first frame. */
  heardAt = 0;
  readonly dialledAt: number;

  readonly #needs: RelayClientNeeds;
  readonly #requests = new Map<string, Request>();
  /** By event id. One event may be published twice at the same time, and the relay's one answer is for both. */
  readonly #publications = new Map<string, Set<Settle>>();
  readonly #stopDialling: () => void;
  #socket: RelaySocket | null = null;
  #ended = false;

  constructor(needs: RelayClientNeeds) {
    this.#needs = needs;
    this.dialledAt = needs.clock.steadyMs();
    this.#stopDialling = needs.clock.later(
      () => this.#end(new RelayFailure('connect-timeout')),
      needs.connectMs ?? CONNECT_MS,
    );
    try {
      this.#socket = needs.openSocket(needs.url);
    } catch {
      // the address or the page's policy forbids it; told later, as every other failure is
      queueMicrotask(() => this.#end(new RelayFailure('connect-failed')));
      return;
    }
    this.#listen(this.#socket);
  }

  get open(): boolean {
    return this.#socket?.readyState === OPEN;
  }

  /** The event leaves during the call. Resolves when the relay took it. */
  publish(event: NostrEvent): Promise<void> {
    return new Promise((resolve, reject) => {
      if (!this.open) throw new RelayFailure('closed');
      this.#send('EVENT', event);
      const waiting = this.#publications.get(event.id) ?? new Set();
      this.#publications.set(event.id, waiting);
      const settle: Settle = (failure) => {
        stopWaiting();
        waiting.delete(settle);
        if (waiting.size === 0) this.#publications.delete(event.id);
        if (!failure || failure.kind === 'refused') this.#needs.onVerdict?.(event, failure?.message ?? null);
        if (failure) reject(failure);
        else resolve();
      };
      const stopWaiting = this.#needs.clock.later(() => settle(new RelayFailure('publish-timeout')), ACKNOWLEDGE_MS);
      waiting.add(settle);
    });
  }

  /**
   * Gives the way to end the request. With more filters than relays take at once it travels as several: it has its stored
   * events when all of them have, and ends with the first that the relay ends.
   */
  request(filters: readonly Filter[], answers: RequestAnswers): () => void {
    const parts = inParts(filters).map((part) => ({ id: toHex(randomBytes(16)), filters: part }));
    const owing = new Set(parts.map(({ id }) => id));
    let isOver = false;
    const end = () => {
      isOver = true;
      for (const { id } of parts) if (this.#requests.delete(id) && this.open) this.#send('CLOSE', id);
    };
    const onClosed = (reason?: string) => {
      if (isOver) return;
      end();
      answers.onClosed(reason);
    };
    for (const part of parts) {
      const onStoredEnd = () => {
        owing.delete(part.id);
        if (owing.size === 0) answers.onStoredEnd();
      };
      this.#requests.set(part.id, { filters: part.filters, onEvent: answers.onEvent, onStoredEnd, onClosed });
      try {
        this.#send('REQ', part.id, ...part.filters);
      } catch (error) {
        // a socket that somebody guards may refuse a frame; told later, as the relay's own refusals are
        queueMicrotask(() => onClosed(`error: ${error}`));
      }
    }
    return end;
  }

  /** What still waits for an answer fails with the reason. */
  close(reason = closedByUs()): void {
    this.#end(reason);
  }

  #listen(socket: RelaySocket): void {
    let lost: FailureKind = 'connect-failed';
    socket.onopen = () => {
      lost = 'closed';
      this.#stopDialling();
      this.#needs.onOpen();
    };
    socket.onmessage = ({ data }) => this.#receive(data);
    socket.onclose = () => this.#end(new RelayFailure(lost));
    socket.onerror = () => {}; // the close that follows says the same
  }

  #send(...frame: readonly unknown[]): void {
    this.#socket?.send(JSON.stringify(frame));
  }

  #receive(data: unknown): void {
    this.heardAt = this.#needs.clock.steadyMs();
    const [type, about, ...rest] = readFrame(data) ?? [];
    if (typeof about !== 'string') return;
    if (type === 'NOTICE') this.#needs.onWords?.(type, about);
    if (type === 'OK') this.#acknowledged(about, rest);
    const request = this.#requests.get(about);
    if (!request) return;
    if (type === 'EVENT') {
      const event = readEvent(rest[0]);
      // a relay may send anything: what was not asked for would pass for an answer
      if (!event || !matchesAny(request.filters, event)) return;
      this.#useful();
      request.onEvent(event);
    } else if (type === 'EOSE') {
      this.#useful();
      request.onStoredEnd();
    } else if (type === 'CLOSED') {
      const reason = typeof rest[0] === 'string' ? rest[0] : '';
      this.#requests.delete(about);
      this.#needs.onWords?.(type, reason);
      request.onClosed(reason);
    }
  }

  #acknowledged(id: string, [accepted, reason]: readonly unknown[]): void {
    this.#useful();
    if (accepted === true) {
      this.#settle(id);
      return;
    }
    const why = typeof reason === 'string' && reason ? reason : undefined;
    this.#needs.onWords?.('OK', why ?? '');
    this.#settle(id, new RelayFailure('refused', why));
  }

  #useful(): void {
    this.answered = true;
    this.#needs.onAnswer?.();
  }

  #settle(id: string, failure?: RelayFailure): void {
    for (const settle of this.#publications.get(id) ?? []) settle(failure);
  }

  #end(failure: RelayFailure): void {
    const socket = this.#socket;
    if (this.#ended) return;
    this.#ended = true;
    this.#socket = null;
    this.#stopDialling();
    if (socket) {
      socket.onopen = socket.onmessage = socket.onclose = null;
      socket.close();
    }
    for (const id of [...this.#publications.keys()]) this.#settle(id, failure);
    const requests = [...this.#requests.values()];
    this.#requests.clear();
    for (const request of requests) request.onClosed();
    this.#needs.onEnd(failure);
  }
}

const inParts = (filters: readonly Filter[]): readonly (readonly Filter[])[] =>
  Array.from({ length: Math.max(1, Math.ceil(filters.length / MOST_FILTERS)) }, (_, part) =>
    filters.slice(part * MOST_FILTERS, (part + 1) * MOST_FILTERS),
  );
