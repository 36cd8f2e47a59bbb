import type { Clock } from '../lib/flow/clock.ts';
import type { Filter, NostrEvent } from '../lib/nostr/event.ts';
import { matchesAny } from '../lib/nostr/filter.ts';
import type { OpenSocket, RelaySocket } from '../lib/nostr/relay-client.ts';

/** Fractions below 1, the same ones for the same seed. */
export function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Most connections are over much sooner. Some last, so that whatever was forgotten on them stays forgotten. */
const LONGEST_LINE_MS = 86_400_000;

type Line = { readonly questions: Map<string, readonly Filter[]>; say(...frame: unknown[]): void };

export type RelayHabits = {
  /** Gives the newest events first, and no more than so many for one filter. Otherwise all, as they came. */
  readonly mostEvents?: number;
  /** Tells of some new events twice, late or not at all, though it has them. */
  readonly isMuddled?: boolean;
};

/**
 * A relay on the clock of the test that does everything which relays do on bad days: it lets nobody in, drops connections or
 * only pretends to keep them, refuses, swallows, and takes its time.
 */
export function createMoodyRelay(clock: Clock, random: () => number, { mostEvents, isMuddled }: RelayHabits = {}) {
  const kept = new Map<string, NostrEvent>();
  const lines = new Set<Line>();
  const relay = {
    kept: kept as ReadonlyMap<string, NostrEvent>,
    calm: false,
    /** It keeps its lines and says nothing on them, as when a cable was pulled. */
    isSilent: false,
    openSocket,
    /** True of events that it has and shows to no client. */
    hides: (_event: NostrEvent): boolean => false,
    /** Takes in an event from another client. */
    keep: (event: NostrEvent) => void kept.set(event.id, event),
    /** Loses what it has, or some of it. */
    forget(isLost = (_event: NostrEvent) => true) {
      for (const event of kept.values()) if (isLost(event)) kept.delete(event.id);
    },
  };
  const happens = (chance: number) => !relay.calm && random() < chance;
  const within = (milliseconds: number) => (relay.calm ? 1 : random() * milliseconds);
  return relay;

  function openSocket(): ReturnType<OpenSocket> {
    let [lastFrameAt, deaf] = [0, false];
    const line: Line = {
      questions: new Map(),
      say(...frame) {
        lastFrameAt = Math.max(lastFrameAt, clock.nowMs() + within(happens(0.05) ? 12_000 : 300)); // frames keep their order
        const data = JSON.stringify(frame);
        clock.later(
          () => !deaf && !relay.isSilent && socket.onmessage?.call(socket as WebSocket, { data } as MessageEvent),
          lastFrameAt - clock.nowMs(),
        );
      },
    };
    const socket: RelaySocket & { readyState: number } = {
      onopen: null,
      onmessage: null,
      onerror: null,
      onclose: null,
      readyState: 0,
      send: (text) =>
        void clock.later(() => !deaf && !relay.isSilent && answer(line, JSON.parse(String(text))), within(100)),
      close: end,
    };

    function end(): void {
      deaf = true;
      socket.readyState = 3;
      lines.delete(line);
    }
    function cut(): void {
      if (socket.readyState === 3) return;
      end();
      socket.onclose?.call(socket as WebSocket, {} as CloseEvent);
    }

    if (relay.isSilent || happens(0.1)) return socket; // not even a refusal
    if (happens(0.2)) {
      clock.later(cut, within(2_000));
      return socket;
    }
    clock.later(() => {
      if (socket.readyState === 3) return;
      socket.readyState = 1;
      lines.add(line);
      socket.onopen?.call(socket as WebSocket, {} as Event);
      const pretends = happens(0.2);
      clock.later(
        () => {
          if (!pretends) cut();
          deaf = true;
          lines.delete(line);
        },
        LONGEST_LINE_MS * random() ** 4,
      );
    }, within(3_000));
    return socket;
  }

  function answer(line: Line, [type, about, ...filters]: [string, NostrEvent & string, ...Filter[]]): void {
    if (type === 'CLOSE') line.questions.delete(about);
    if (happens(0.05)) return;
    if (type === 'EVENT') take(line, about);
    if (type !== 'REQ') return;
    if (happens(0.1)) {
      line.say('CLOSED', about, random() < 0.3 ? 'rate-limited: wait' : 'error: busy');
      return;
    }
    line.questions.set(about, filters);
    for (const event of listStored(filters)) if (!relay.hides(event)) line.say('EVENT', about, event);
    line.say('EOSE', about);
  }

  function listStored(filters: readonly Filter[]): Iterable<NostrEvent> {
    if (mostEvents === undefined) return [...kept.values()].filter((event) => asksForStored(filters, event));
    const newestFirst = [...kept.values()].sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1));
    return new Set(
      filters.flatMap((filter) =>
        newestFirst
          .filter((event) => matchesAny([filter], event))
          .slice(0, Math.min(filter.limit ?? mostEvents, mostEvents)),
      ),
    );
  }

  /** Tells of an event that has just come. */
  function tell(line: Line, question: string, event: NostrEvent): void {
    const say = () => line.say('EVENT', question, event);
    if (relay.hides(event) || (isMuddled && happens(0.03))) return;
    if (isMuddled && happens(0.05)) say();
    if (isMuddled && happens(0.1)) clock.later(say, within(5_000));
    else say();
  }

  function take(line: Line, event: NostrEvent): void {
    if (happens(0.1)) {
      line.say('OK', event.id, false, 'error: disk full');
      return;
    }
    if (!kept.has(event.id)) {
      kept.set(event.id, event);
      for (const each of lines) {
        for (const [id, filters] of each.questions) if (matchesAny(filters, event)) tell(each, id, event);
      }
    }
    if (!happens(0.1)) line.say('OK', event.id, true, '');
  }
}

const asksForStored = (filters: readonly Filter[], event: NostrEvent): boolean =>
  matchesAny(
    filters.filter(({ limit }) => limit !== 0),
    event,
  );
