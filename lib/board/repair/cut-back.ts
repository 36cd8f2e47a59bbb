import * as Y from 'yjs';
import { encodeLiveStructs } from '../receive/analyse.ts';
import { classifyStructs, type Struct, type VoidedClocks } from '../receive/struct-graph.ts';
import { mergeUpdates } from '../send/batches.ts';

/** A board without what does not count. */
export type CutBack = {
  readonly doc: Y.Doc;
  /** From which clock on nothing of a client id counts: the cut, and whatever was built on something beyond it. */
  readonly voided: VoidedClocks;
  /** What counts of each update. */
  readonly left: readonly (Uint8Array | null)[];
};

/**
 * Makes a document anew from all its updates, without what lies beyond a cut and what builds on that. What was written over remains where
 * the updates still have it: in one that was merged from others, it is gone. `doc` holds what came before, and was cut as well.
 */
export function cutBack(updates: readonly Uint8Array[], cut: VoidedClocks, doc = new Y.Doc()): CutBack {
  if (updates.length === 0) return { doc, voided: cut, left: [] };
  const { structs } = Y.decodeUpdate(mergeUpdates(updates));
  const { voided } = classifyStructs(structs.filter(isWritten).flatMap(splitAt(cut)), doc, cut);
  const left = updates.map((update) => whatCounts(update, voided));
  const counting = left.filter((update) => update !== null);
  if (counting.length > 0) Y.applyUpdate(doc, mergeUpdates(counting));
  if (doc.store.pendingStructs || doc.store.pendingDs)
    throw new Error('The board can’t be cut back: edits are missing');
  return { doc, voided, left };
}

/** The very same update when all of it counts, and null when nothing does. */
export function whatCounts(update: Uint8Array, voided: VoidedClocks): Uint8Array | null {
  const structs = Y.decodeUpdate(update).structs.filter(isWritten);
  const endOf = ({ id, length }: Struct) => id.clock + length;
  const from = ({ id }: Struct) => voided.get(id.client) ?? Number.POSITIVE_INFINITY;
  if (structs.every((struct) => endOf(struct) <= from(struct))) return update;
  return encodeLiveStructs(structs.flatMap(splitAt(voided)).filter((struct) => endOf(struct) <= from(struct)));
}

/** Between two updates that don't follow each other, merging leaves a mark. */
const isWritten = (struct: Struct) => !(struct instanceof Y.Skip);

/** Splits a struct. Only structs that were written over are ever longer than one clock. */
const splitAt =
  (voided: VoidedClocks) =>
  (struct: Struct): readonly Struct[] => {
    const { id, length } = struct;
    const before = (voided.get(id.client) ?? 0) - id.clock;
    if (before <= 0 || before >= length) return [struct];
    const rest = new Y.GC(Y.createID(id.client, id.clock + before), length - before);
    if (!(struct instanceof Y.Item)) return [new Y.GC(id, before), rest];
    const { origin, rightOrigin, parent, parentSub } = struct;
    const content = new Y.ContentDeleted(before);
    return [new Y.Item(id, null, origin, null, rightOrigin, parent, parentSub, content), rest];
  };
