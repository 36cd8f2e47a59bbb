import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';

/** When each of a room's relays is asked again whether it has lost something: that costs as much as reading the room anew. */
export type ReseedTurns = {
  /** False when it is not its turn. Otherwise it is taken, and a try that fails is repeated sooner than one that went well. */
  take(relay: string, stream: string): boolean;
  done(relay: string, stream: string): void;
  /** To be told of each question. Gives whether its answer counts: that of a relay that was silent for a month does not. */
  waitsFor(relay: string, hasAnswered: boolean): boolean;
  /** All relays have told what was deleted of the stream, and it is kept. */
  heard(stream: string): void;
  /** Whether that was within a week. */
  hasHeard(stream: string): boolean;
};

type Turns = {
  /** By relay and stream. In the place of a relay stands `all` for when they were heard. */
  readonly next: ReadonlyMap<string, Seconds>;
  readonly silentSince: ReadonlyMap<string, Seconds>;
};

const TURNS = 'quendle.reseed-turns.v1.';
const AFTER_TRY_SECONDS = 600;
const AFTER_SUCCESS_SECONDS = 24 * 60 * 60;
/** Relays keep requests to delete for longer. */
export const HEARD_SECONDS = 7 * 24 * 60 * 60;
const ALL = 'all';
const LONGEST_SILENCE_SECONDS = 30 * 24 * 60 * 60;

export function createReseedTurns(store: PersonStore, roomId: string, clock: Clock): ReseedTurns {
  const now = () => nowSeconds(clock);
  const nameOf = (relay: string, stream: string) => `${relay} ${stream}`;

  function read(): Turns {
    const { next, silentSince } = readRecord(store, TURNS + roomId, readTurns) ?? NONE;
    // somebody may have set the clock back
    const counts = ([name, at]: [string, number]) =>
      at > now() - (name.startsWith(`${ALL} `) ? HEARD_SECONDS : 0) && at <= now() + AFTER_SUCCESS_SECONDS;
    return { next: new Map([...next].filter(counts)), silentSince };
  }

  const write = ({ next, silentSince }: Turns) =>
    writeRecord(store, TURNS + roomId, { next: [...next], silentSince: [...silentSince] });

  function setNext(name: string, seconds: Seconds): void {
    const turns = read();
    write({ ...turns, next: new Map(turns.next).set(name, now() + seconds) });
  }

  return {
    take(relay, stream) {
      const name = nameOf(relay, stream);
      if (read().next.has(name)) return false;
      setNext(name, AFTER_TRY_SECONDS);
      return true;
    },
    done: (relay, stream) => setNext(nameOf(relay, stream), AFTER_SUCCESS_SECONDS),
    heard: (stream) => setNext(nameOf(ALL, stream), 0),
    hasHeard: (stream) => read().next.has(nameOf(ALL, stream)),
    waitsFor(relay, hasAnswered) {
      const turns = read();
      const since = hasAnswered ? undefined : (turns.silentSince.get(relay) ?? now());
      if (since !== turns.silentSince.get(relay)) {
        const silentSince = new Map(turns.silentSince);
        if (since === undefined) silentSince.delete(relay);
        else silentSince.set(relay, since);
        write({ ...turns, silentSince });
      }
      return since === undefined || now() - since < LONGEST_SILENCE_SECONDS;
    },
  };
}

const NONE: Turns = { next: new Map(), silentSince: new Map() };

function readTurns(value: unknown): Turns | null {
  return isRecord(value) ? { next: readTimes(value.next), silentSince: readTimes(value.silentSince) } : null;
}

function readTimes(value: unknown): ReadonlyMap<string, number> {
  const entries = Array.isArray(value) ? value : [];
  return new Map(entries.filter((each): each is [string, number] => Array.isArray(each) && isWholeNumber(each[1])));
}
