import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import '../document/late-writes.ts';
import { encodeSections, encodeStruct, LARGEST_CHANGE, type Section } from './in-pieces.ts';

/*
 * Relays deliver changes in any order, and some build on what has not come yet. The library keeps these as well, but goes through all of them
 * again with each further change, and may leave out for good what could be applied by then. So they wait here.
 */

export type Intake = {
  /** Applies a change to the board, and then all that has waited for it. */
  take(update: Uint8Array, origin?: unknown): void;
  /** What waits, as one update, and null when nothing does. It is no longer than a change may be. */
  waiting(): Uint8Array | null;
};

type Struct = ReturnType<typeof Y.decodeUpdate>['structs'][number];

/** What a change has of one client id. Those before `next` are on the board. */
type Run = { readonly structs: Struct[]; next: number };

/** At the end of each transaction, the library joins what was removed in it, and moves all that follows each time. */
const MOST_AT_ONCE = 50_000;

/** `fromOthers` is the origin of changes that are taken without one, and of those that have waited. */
export function createIntake(doc: Y.Doc, fromOthers?: unknown): Intake {
  /** By the client id and the clock of what they wait for. */
  const waiting = new Map<number, Map<number, Set<Run>>>();
  /** Changes of which a part waits, by their hashes. They come again with each connection. */
  const held = new Map<string, { readonly runs: readonly Run[]; readonly bytes: number }>();
  /** Undefined when it has to be put together anew. */
  let joined: Uint8Array | null | undefined = null;

  function wait(run: Run, { client, clock }: Y.ID): void {
    const byClock = waiting.get(client) ?? new Map<number, Set<Run>>();
    waiting.set(client, byClock.set(clock, (byClock.get(clock) ?? new Set()).add(run)));
  }

  /** Gives those that have waited for one of these clocks. */
  function* free(client: number, from: number, end: number): Iterable<Run> {
    const byClock = waiting.get(client);
    if (!byClock) return;
    for (const clock of end - from < byClock.size ? numbers(from, end) : byClock.keys()) {
      if (clock < from || clock >= end) continue;
      yield* byClock.get(clock) ?? [];
      byClock.delete(clock);
    }
    if (byClock.size === 0) waiting.delete(client);
  }

  /** Gives what can be applied of these runs, in that order. Others that they free are added to `freed`. */
  function advance(runs: Run[], freed = runs): readonly Struct[] {
    const own = new Set(runs);
    const ends = new Map<number, number>();
    const endOf = (client: number) => ends.get(client) ?? Y.getState(doc.store, client);
    const ready: Struct[] = [];
    // those that are freed are added on the way
    for (const run of runs) {
      if (isDone(run)) continue;
      const { client } = (run.structs[0] as Struct).id;
      const before = endOf(client);
      for (; !isDone(run); run.next++) {
        const struct = run.structs[run.next] as Struct;
        const end = struct.id.clock + struct.length;
        if (struct instanceof Y.Skip || end <= endOf(client)) continue;
        const missing = missingOf(struct, endOf);
        if (missing) {
          wait(run, missing);
          // or for the same write in another form: a member may have sent two, and others built on it
          wait(run, Y.createID(client, end - 1));
          break;
        }
        ready.push(struct);
        ends.set(client, end);
      }
      for (const each of free(client, before, endOf(client))) (own.has(each) ? runs : freed).push(each);
    }
    return ready;
  }

  function apply(structs: readonly Struct[], origin: unknown): void {
    for (let from = 0; from < structs.length; from += MOST_AT_ONCE)
      Y.applyUpdate(doc, join(structs.slice(from, from + MOST_AT_ONCE)), origin);
  }

  return {
    take(update, origin = fromOthers) {
      if (held.size > 0 && held.has(hashOf(update))) return;
      // what this device has written meanwhile did not come through here
      const freed = [...free(doc.clientID, 0, Y.getState(doc.store, doc.clientID))];
      const runs = runsOf(update);
      const ready = advance(runs, freed);
      const late = runs.filter((run) => !isDone(run));
      if (late.length > 0) held.set(hashOf(update), { runs: late, bytes: join(restOf(late)).length });
      if (late.length > 0 || freed.length > 0) joined = undefined;
      if (late.length === 0 && ready.length <= MOST_AT_ONCE) Y.applyUpdate(doc, update, origin);
      else apply(ready, origin);
      apply(advance(freed), fromOthers);
      if (freed.length > 0) for (const [hash, { runs }] of held) if (runs.every(isDone)) held.delete(hash);
    },
    waiting() {
      if (joined !== undefined) return joined;
      const structs: Struct[] = [];
      let bytes = 0;
      for (const { runs, bytes: more } of held.values()) {
        // a member can send any number of changes that wait for good, and this is kept and sent with each whole board
        if (bytes + more > LARGEST_CHANGE) continue;
        bytes += more;
        for (const struct of restOf(runs)) structs.push(struct);
      }
      structs.sort((a, b) => a.id.clock - b.id.clock);
      joined = structs.length > 0 ? join(structs) : null;
      return joined;
    },
  };
}

const hashOf = (update: Uint8Array) => toHex(sha256(update));

const isDone = ({ structs, next }: Run) => next === structs.length;

const restOf = (runs: readonly Run[]) =>
  runs.flatMap(({ structs, next }) => structs.slice(next)).filter((struct) => !(struct instanceof Y.Skip));

function runsOf(update: Uint8Array): Run[] {
  const runs: Run[] = [];
  let client: number | null = null;
  for (const struct of Y.decodeUpdate(update).structs) {
    if (struct.id.client !== client) runs.push({ structs: [], next: 0 });
    client = struct.id.client;
    runs.at(-1)?.structs.push(struct);
  }
  return runs;
}

function missingOf(struct: Struct, endOf: (client: number) => number): Y.ID | null {
  const { client, clock } = struct.id;
  if (clock > endOf(client)) return Y.createID(client, clock - 1);
  if (!(struct instanceof Y.Item)) return null;
  const isMissing = (id: unknown): id is Y.ID => id instanceof Y.ID && id.clock >= endOf(id.client);
  return [struct.origin, struct.parent].find(isMissing) ?? null;
}

/** Makes one change of structs, those of each client id in order. Of two forms of the same, it takes the first. */
function join(structs: readonly Struct[]): Uint8Array {
  const sections = new Map<number, Section & { end: number }>();
  for (const struct of structs) {
    const { client, clock } = struct.id;
    const section = sections.get(client) ?? { client, clock, structs: [], end: clock };
    const { end } = section;
    if (clock + struct.length <= end) continue;
    if (clock > end) section.structs.push(encodeStruct(new Y.Skip(Y.createID(client, end), clock - end)));
    section.structs.push(encodeStruct(struct, Math.max(end - clock, 0)));
    section.end = clock + struct.length;
    sections.set(client, section);
  }
  return encodeSections([...sections.values()]);
}

function* numbers(from: number, end: number): Iterable<number> {
  for (let number = from; number < end; number++) yield number;
}
