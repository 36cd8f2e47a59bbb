import type { Filter } from 'nostr-tools/filter';
import { isEphemeralKind } from 'nostr-tools/kinds';
import { type Event, verifyEvent } from 'nostr-tools/pure';
import { type EventStore, hasExpired, matches, type NotAdded } from './event-store.ts';
import { type FrameCount, limitAnswer, type RelayLimits } from './relay-limits.ts';
import { type ClientMessage, type Question, readClientMessage } from './relay-messages.ts';

/** True: everything. `private-messages`: only to read those, and the relay asks a client to sign in once it wants to. */
export type RelayAuth = boolean | 'private-messages';

/** What a client may do at a relay that lets only some people in. Asked for every frame, also for those that go out. */
export type Door = {
  reads(filter: Filter): boolean;
  /** Why the relay takes no such event from them, or null. */
  refuses(event: Event): string | null;
};

export type RelayClientNeeds = {
  readonly store: EventStore;
  /** The host that the client dialled, with its port: a sign-in names it. */
  readonly host: string;
  readonly auth: RelayAuth;
  /** Who may come in, by how they sign in. Gives the reason when they may not. */
  readonly door?: ((signIn: Event) => Door | string) | undefined;
  /** Unix seconds. */
  now(): number;
  readonly refuse?: ((message: ClientMessage) => string | null | undefined) | undefined;
  /** Without them the client may do everything. */
  readonly limits?: RelayLimits | undefined;
  /** The frames of all lines from the client's address. */
  readonly frames: FrameCount;
  send(...frame: unknown[]): void;
  /** Hands a new event to all clients, this one too. */
  spread(event: Event): void;
};

/** Messages that a client may only send after it has signed in. */
const FOR_KNOWN_CLIENTS = new Set<ClientMessage[0]>(['EVENT', 'REQ', 'COUNT', 'NEG-OPEN']);

const GIFT_WRAP = 1059;
const SIGN_IN = 22242;
const SIGN_IN_SECONDS = 600;

/** The relay's answers to events that it has not taken in. */
const NOT_ADDED: Record<NotAdded, [ok: boolean, reason: string]> = {
  known: [true, 'duplicate: this event is here'],
  outdated: [true, 'duplicate: a newer event is here'],
  deleted: [false, 'blocked: its author deleted this event'],
};

/** One connection to the relay. */
export class RelayClient {
  readonly #needs: RelayClientNeeds;
  readonly #challenge = crypto.randomUUID();
  readonly #subscriptions = new Map<string, Filter[]>();
  /** The key that has signed in. */
  #known: string | null = null;
  #door: Door | null = null;

  constructor(needs: RelayClientNeeds) {
    this.#needs = needs;
    if (needs.auth === true) needs.send('AUTH', this.#challenge);
  }

  receive(text: string): void {
    const { limits, frames, now, send } = this.#needs;
    if (limits && frames.add(now()) > limits.framesAMinute) {
      send('NOTICE', 'rate limited');
      return;
    }
    const message = readClientMessage(text);
    if (!message) {
      send('NOTICE', 'invalid: this is no message that the relay knows');
      return;
    }
    const open = [...this.#subscriptions.keys()].filter((id) => id !== message[1]).length;
    const overLimit = limits && limitAnswer(message, limits, { open, now: now() });
    if (overLimit) {
      send(...overLimit);
      return;
    }
    const reason = this.#accessProblem(message) ?? this.#needs.refuse?.(message);
    if (reason === undefined) this.#answer(message);
    else if (reason !== null) this.#refuse(message, reason);
  }

  deliver(event: Event): void {
    for (const [id, filters] of this.#subscriptions) {
      if (filters.some((filter) => this.#mayRead(filter) && matches(filter, event)))
        this.#needs.send('EVENT', id, event);
    }
  }

  #answer(message: ClientMessage): void {
    const { store, send } = this.#needs;
    switch (message[0]) {
      case 'EVENT':
        send('OK', message[1].id, ...this.#publish(message[1]));
        break;
      case 'AUTH':
        send('OK', message[1].id, ...this.#signIn(message[1]));
        break;
      case 'REQ':
        this.#subscribe(message);
        break;
      case 'CLOSE':
        this.#subscriptions.delete(message[1]);
        break;
      case 'COUNT':
        send('COUNT', message[1], { count: store.find(filtersOf(message)).length });
        break;
      case 'NEG-OPEN':
        send('NEG-MSG', message[1], allIds(store.find([message[2]])));
    }
  }

  #subscribe(message: Question): void {
    const { store, limits, send } = this.#needs;
    const [, id] = message;
    const filters = filtersOf(message);
    for (const event of store.find(filters, limits?.eventsAFilter)) send('EVENT', id, event);
    send('EOSE', id);
    this.#subscriptions.set(id, filters);
  }

  #publish(event: Event): [ok: boolean, reason: string] {
    if (event.kind === SIGN_IN) return [false, 'invalid: this kind is for signing in'];
    if (!verifyEvent(event)) return [false, 'invalid: id or signature is wrong'];
    if (hasExpired(event, this.#needs.now())) return [false, 'invalid: this event has expired'];
    if (!isEphemeralKind(event.kind)) {
      try {
        const problem = this.#needs.store.add(event);
        if (problem) return NOT_ADDED[problem];
      } catch (error) {
        return [false, `error: the event could not be stored (${error})`];
      }
    }
    this.#needs.spread(event);
    return [true, ''];
  }

  #signIn(event: Event): [ok: boolean, reason: string] {
    const tag = (wanted: string) => event.tags.find(([name]) => name === wanted)?.[1] ?? '';
    const late = Math.abs(event.created_at - this.#needs.now()) > SIGN_IN_SECONDS;
    const here = URL.canParse(tag('relay')) && new URL(tag('relay')).host === this.#needs.host;
    if (event.kind !== SIGN_IN || late || !here || tag('challenge') !== this.#challenge || !verifyEvent(event)) {
      return [false, 'invalid: this does not answer the challenge'];
    }
    const door = this.#needs.door?.(event) ?? null;
    if (typeof door === 'string') return [false, `restricted: ${door}`];
    this.#known = event.pubkey;
    this.#door = door;
    return [true, ''];
  }

  #mayRead(filter: Filter): boolean {
    return this.#door?.reads(filter) ?? true;
  }

  #accessProblem(message: ClientMessage): string | undefined {
    const { auth, send } = this.#needs;
    const readers = readersAskedFor(message);
    const isLate = auth === 'private-messages' && readers !== null;
    if (this.#known === null) {
      if (isLate) send('AUTH', this.#challenge);
      return isLate || (auth === true && FOR_KNOWN_CLIENTS.has(message[0]))
        ? 'auth-required: sign in first'
        : undefined;
    }
    const isOwn = readers?.length === 1 && readers[0] === this.#known;
    if (isLate && !isOwn) return 'restricted: these messages are for somebody else';
    if (message[0] === 'EVENT') return this.#door?.refuses(message[1]) ?? undefined;
    const mayAsk =
      (message[0] !== 'REQ' && message[0] !== 'COUNT') || filtersOf(message).every((it) => this.#mayRead(it));
    return mayAsk ? undefined : 'restricted: this is for others';
  }

  #refuse(message: ClientMessage, reason: string): void {
    const { send } = this.#needs;
    if (message[0] === 'EVENT' || message[0] === 'AUTH') send('OK', message[1].id, false, reason);
    else if (message[0] === 'NEG-OPEN') send('NEG-ERR', message[1], reason);
    else if (message[0] === 'REQ' || message[0] === 'COUNT') send('CLOSED', message[1], reason);
  }
}

const filtersOf = ([, , ...filters]: Question) => filters;

/** The account whose private messages a client asks for; null when it asks for none. */
function readersAskedFor(message: ClientMessage): readonly string[] | null {
  if (message[0] !== 'REQ' && message[0] !== 'COUNT') return null;
  const wanted = filtersOf(message).filter(({ kinds }) => kinds?.includes(GIFT_WRAP));
  return wanted.length > 0 ? wanted.flatMap((filter) => filter['#p'] ?? []) : null;
}

/** NIP-77 lets any question be answered with the ids of the whole range: version 1, no upper bound, a list of ids. */
function allIds(events: readonly Event[]): string {
  return `61000002${variableNumber(events.length)}${events.map((event) => event.id).join('')}`;
}

/** In hex, seven bits a byte, highest first; all but the last byte have their top bit set. */
function variableNumber(value: number, more = 0): string {
  const before = value > 127 ? variableNumber(Math.floor(value / 128), 128) : '';
  return before + ((value % 128) + more).toString(16).padStart(2, '0');
}
