import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import '../document/late-writes.ts';

/*
 * Relays deliver changes in any order, and some build on what has not come yet. The library keeps these as well, but goes through all of them
 * again with each further change, and may leave out for good what could be applied by then. So they wait here.
 */

/** Applies a change to a board, and all that has waited for it. */
export type Intake = (update: Uint8Array, origin?: unknown) => void;

type Struct = ReturnType<typeof Y.decodeUpdate>['structs'][number];

/** What a change has of one client id. Those before `next` are on the board. */
type Run = { readonly structs: Struct[]; next: number };

/** At the end of each transaction, the library joins what was removed in it, and moves all that follows each time. */
const MOST_AT_ONCE = 50_000;

export function createIntake(doc: Y.Doc): Intake {
  /** By the client id and the clock of what they wait for. */
  const waiting = new Map<number, Map<number, Set<Run>>>();
  /** The hashes of changes that are on the board or wait here. They come again with each connection. */
  const held = new Set<string>();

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

  return (update, origin) => {
    if (held.size > 0 && held.has(hashOf(update))) return;
    const ends = new Map<number, number>();
    const endOf = (client: number) => ends.get(client) ?? Y.getState(doc.store, client);
    const ready: Struct[] = [];
    const own = new Set(runsOf(update));
    const runs = [...own];
    // what this device has written meanwhile did not come through here
    for (const run of free(doc.clientID, 0, endOf(doc.clientID))) runs.push(run);
    // those that are freed are added on the way
    for (const run of runs) {
      for (; !isDone(run); run.next++) {
        const struct = run.structs[run.next] as Struct;
        const { client, clock } = struct.id;
        const [from, end] = [endOf(client), clock + struct.length];
        if (struct instanceof Y.Skip || end <= from) continue;
        const missing = missingOf(struct, endOf);
        if (missing) {
          wait(run, missing);
          // or for the same write in another form: a member may have sent two, and others built on it
          wait(run, Y.createID(client, end - 1));
          break;
        }
        ready.push(struct);
        ends.set(client, end);
        for (const freed of free(client, from, end)) runs.push(freed);
      }
    }
    const mustWait = !runs.every(isDone);
    if (mustWait) held.add(hashOf(update));
    const isWhole = !mustWait && runs.every((run) => own.has(run));
    if (isWhole && ready.length <= MOST_AT_ONCE) Y.applyUpdate(doc, update, origin);
    else {
      for (let from = 0; from < ready.length; from += MOST_AT_ONCE)
        Y.applyUpdate(doc, join(ready.slice(from, from + MOST_AT_ONCE), doc), origin);
    }
  };
}

const hashOf = (update: Uint8Array) => toHex(sha256(update));

const isDone = ({ structs, next }: Run) => next === structs.length;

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

/** Makes one change of structs that can be applied in this order. */
function join(structs: readonly Struct[], { store }: Y.Doc): Uint8Array {
  const sections = new Map<number, { start: number; end: number; count: number; encoder: Y.UpdateEncoderV1 }>();
  for (const struct of structs) {
    const { client, clock } = struct.id;
    let section = sections.get(client);
    if (!section) {
      const start = Y.getState(store, client);
      section = { start, end: start, count: 0, encoder: new Y.UpdateEncoderV1() };
      sections.set(client, section);
    }
    // without what the board has already
    struct.write(section.encoder, section.end - clock);
    section.end = clock + struct.length;
    section.count++;
  }
  const update = createEncoder();
  writeVarUint(update, sections.size);
  for (const [client, { start, count, encoder }] of sections) {
    for (const number of [count, client, start]) writeVarUint(update, number);
    writeUint8Array(update, toUint8Array(encoder.restEncoder));
  }
  // no removals
  writeVarUint(update, 0);
  return toUint8Array(update);
}

function* numbers(from: number, end: number): Iterable<number> {
  for (let number = from; number < end; number++) yield number;
}
