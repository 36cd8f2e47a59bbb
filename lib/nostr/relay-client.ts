import { randomBytes, toHex } from '../crypto/bytes.ts';
import type { Clock } from '../flow/clock.ts';
import { type Filter, type NostrEvent, readEvent } from './event.ts';
import { matchesAny } from './filter.ts';
import { HELD } from './relay-texts.ts';
import { readFrame } from './sockets/frame.ts';

/** The part of a WebSocket that is used here. */
export type RelaySocket = Pick<
  WebSocket,
  'readyState' | 'send' | 'close' | 'onopen' | 'onmessage' | 'onclose' | 'onerror'
>;
export type OpenSocket = (url: string) => RelaySocket;

/** Only `refused` is the relay's own answer. After `publish-timeout` and `closed` it is unknown whether the relay has the event. */
export type FailureKind =
  | 'connect-timeout'
  | 'connect-failed'
  | 'publish-timeout'
  | 'closed'
  | 'refused'
  /** The relay was not dialled, because it has a pause or may not be dialled. */
  | 'skipped'
  /** The event was not sent, because the relay asked this device to slow down. */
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
  /** The relay has sent all its stored events. */
  onStoredEnd(): void;
  /** The relay ended the request and gives its reason. Without a reason, the connection ended. */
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
  /** Called for each useful answer of the relay: an event, the end of stored events, or an answer to a publication. */
  onAnswer?(): void;
  /** Called with the relay's answer to an event: null when it accepted the event, otherwise the reason. */
  onVerdict?(event: NostrEvent, refusal: string | null): void;
  /**
   * Called with each text of the relay: a notice, or the reason of a refusal. It comes before the call for the refused request
   * or event.
   */
  onWords?(frame: 'NOTICE' | 'CLOSED' | 'OK', text: string): void;
  /** Called once, whichever side ended the connection. */
  onEnd(failure: RelayFailure): void;
};

const CONNECT_MS = 7_000;
const ACKNOWLEDGE_MS = 4_400;
const OPEN = 1;
/** The number of filters that widespread relays accept in one request. */
export const MOST_FILTERS = 10;

/**
 * One connection to one relay, from the dial to its end. Its events have the right shape, but their signatures are not checked
 * yet.
 */
export class RelayClient {
  /** Whether the relay has sent a useful answer on this connection. */
  answered = false;
  /** Measured with the steady clock, as `dialledAt`. 0 before the first frame. */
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
      // the address or the page's policy forbids the connection; reported later, like every other failure
      queueMicrotask(() => this.#end(new RelayFailure('connect-failed')));
      return;
    }
    this.#listen(this.#socket);
  }

  get open(): boolean {
    return this.#socket?.readyState === OPEN;
  }

  /** The event leaves during the call. Resolves when the relay has accepted it. */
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
   * Returns a function that ends the request. When there are more filters than relays accept at once, they travel as several
   * requests: the stored events are complete when all of these are, and the relay ends the request when it ends one of them.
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
        // a guarded socket may refuse a frame; reported later, like the relay's own refusals
        queueMicrotask(() => onClosed(`error: ${error}`));
      }
    }
    return end;
  }

  /** Publications and requests that still wait for an answer fail with the reason. */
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
    socket.onerror = () => {}; // the close event that follows reports the same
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
      // a relay may send any event: one that was not requested would pass for an answer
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
