import { writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { messageOf } from '../../message-of.ts';
import { checkUpdateShape, MAX_MAP_DEPTH } from '../document/update-shape.ts';
import type { ClockId } from '../store/received-rows.ts';
import { classifyStructs, listOf, type Struct, type VoidedClocks } from './struct-graph.ts';

/** What an edit would do to a document. */
export type UpdateAnalysis =
  | { readonly status: 'invalid'; readonly reason: string }
  /** The edit builds on clocks that neither the document nor the edit has. `missing` lists the latest of each client id. */
  | {
      readonly status: 'waiting';
      readonly missing: readonly ClockId[];
      readonly voided: VoidedClocks;
      readonly hadDead: boolean;
    }
  /** The library can't take it. */
  | { readonly status: 'poison'; readonly reason: string; readonly voided: VoidedClocks }
  | {
      readonly status: 'ready';
      /** A document that has the edit. */
      readonly candidate: Y.Doc;
      /** What of the edit the document did not have, and where that ends. */
      readonly liveBytes: Uint8Array | null;
      readonly liveEnds: ReadonlyMap<number, number>;
      readonly voided: VoidedClocks;
      /** A part of it builds on what does not count. */
      readonly hadDead: boolean;
    };

/** Gives a copy of the document with an update on it. Throws when the library can't take that. */
type ApplyToCopy = (update: Uint8Array) => Y.Doc;

/** Never throws. */
export function analyseRemoteUpdate(
  doc: Y.Doc,
  update: Uint8Array,
  voided: VoidedClocks,
  apply: ApplyToCopy,
): UpdateAnalysis {
  try {
    return analyse(doc, update, voided, apply);
  } catch (error) {
    return { status: 'poison', reason: messageOf(error), voided };
  }
}

/** Exactly these structs, and no deletions. */
export function encodeLiveStructs(structs: readonly Struct[]): Uint8Array | null {
  if (structs.length === 0) return null;
  const byClient = new Map<number, Struct[]>();
  for (const struct of structs) listOf(byClient, struct.id.client).push(struct);
  const encoder = new Y.UpdateEncoderV1();
  writeVarUint(encoder.restEncoder, byClient.size);
  for (const [client, unsorted] of [...byClient].sort(([a], [b]) => b - a)) {
    const own = unsorted.toSorted((a, b) => a.id.clock - b.id.clock);
    const isRun = own.every(({ id }, at) => {
      const before = own[at - 1];
      return !before || before.id.clock + before.length === id.clock;
    });
    if (!isRun) throw new Error('live structs are not one contiguous prefix');
    writeVarUint(encoder.restEncoder, own.length);
    encoder.writeClient(client);
    writeVarUint(encoder.restEncoder, own[0]?.id.clock ?? 0);
    for (const struct of own) struct.write(encoder, 0);
  }
  writeVarUint(encoder.restEncoder, 0);
  return encoder.toUint8Array();
}

function analyse(doc: Y.Doc, update: Uint8Array, known: VoidedClocks, apply: ApplyToCopy): UpdateAnalysis {
  if (doc.store.pendingStructs || doc.store.pendingDs) return invalid('source document has pending Yjs data');
  const shape = checkUpdateShape(update);
  if (!shape.ok) return invalid(shape.reason);
  const { structs } = Y.decodeUpdate(update);
  const { nodes, live, voided } = classifyStructs(structs, doc, known);
  if (nodes.some(({ struct }) => isCutThrough(struct, known)))
    return invalid('a whole struct straddles a voided clock');

  const hadDead = nodes.some(({ state }) => state === 'dead');
  const waiting = nodes.filter(({ state }) => state === 'pending');
  if (waiting.length > 0) {
    if (waiting.every(({ missing }) => missing.length === 0)) return invalid('structs build on each other in a circle');
    return { status: 'waiting', missing: latestOf(waiting.flatMap(({ missing }) => missing)), voided, hadDead };
  }
  if (live.some(({ depth }) => depth > MAX_MAP_DEPTH)) return invalid('maps lie too deep in each other');

  const liveEnds = new Map<number, number>();
  for (const { struct } of live) {
    const { id, length } = struct;
    liveEnds.set(id.client, Math.max(id.clock + length, liveEnds.get(id.client) ?? 0));
  }
  const liveBytes = live.length === structs.length ? update : encodeLiveStructs(live.map(({ struct }) => struct));
  return { status: 'ready', candidate: liveBytes ? apply(liveBytes) : doc, liveBytes, liveEnds, voided, hadDead };
}

/** The latest clock of each client id. A device that has it has those before it, too. */
function latestOf(ids: readonly ClockId[]): readonly ClockId[] {
  const latest = new Map<number, number>();
  for (const { client, clock } of ids) latest.set(client, Math.max(clock, latest.get(client) ?? 0));
  return Array.from(latest, ([client, clock]) => ({ client, clock }));
}

const isCutThrough = ({ id, length }: Struct, voided: VoidedClocks): boolean => {
  const from = voided.get(id.client);
  return from !== undefined && id.clock < from && from < id.clock + length;
};

const invalid = (reason: string) => ({ status: 'invalid', reason }) as const;
