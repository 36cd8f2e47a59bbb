import * as Y from 'yjs';
import type { ClockId } from '../store/received-rows.ts';

export type Struct = ReturnType<typeof Y.decodeUpdate>['structs'][number];

/** The clock of each client id from which on nothing of it counts. */
export type VoidedClocks = ReadonlyMap<number, number>;

/** One struct of an edit that the document does not have yet. */
type StructNode = {
  readonly struct: Struct;
  /** A struct is `dead` when it builds on one that does not count. */
  state: 'pending' | 'dead' | 'live';
  readonly needs: readonly ClockId[];
  /** The clocks that the struct needs, and that neither the document nor the edit has. */
  readonly missing: readonly ClockId[];
  /** Other structs of the edit that need this one. */
  readonly neededBy: StructNode[];
  /** The number of structs in the edit for which this one still waits. */
  waitsFor: number;
  /** The number of maps in which the struct lies. Known once it is live. */
  depth: number;
};

type Places = { find(id: ClockId): StructNode | undefined; readonly doc: Y.Doc };

/** Finds out which structs of an edit can enter the document. Gives them with the clocks that are voided from now on. */
export function classifyStructs(structs: readonly Struct[], doc: Y.Doc, known: VoidedClocks) {
  const fresh = structs.filter(({ id, length }) => Y.getState(doc.store, id.client) < id.clock + length);
  const { nodes, find } = createNodes(fresh, doc);
  const voided = spreadDeath(nodes, known);
  const live = spreadLife(nodes, { find, doc });
  return { nodes, live, voided };
}

function createNodes(structs: readonly Struct[], doc: Y.Doc) {
  const byClient = new Map<number, StructNode[]>();
  const find = ({ client, clock }: ClockId) => covering(byClient.get(client) ?? [], clock);
  const isHeld = ({ client, clock }: ClockId) => clock < Y.getState(doc.store, client);
  const nodes = structs.map((struct): StructNode => {
    const needs = needsOf(struct);
    return { struct, state: 'pending', needs, missing: [], neededBy: [], waitsFor: 0, depth: 0 };
  });
  for (const node of nodes) listOf(byClient, node.struct.id.client).push(node);
  for (const node of nodes) {
    const missing: ClockId[] = [];
    for (const id of node.needs) {
      const needed = find(id);
      if (needed && needed !== node) {
        needed.neededBy.push(node);
        node.waitsFor += 1;
      } else if (!needed && !isHeld(id)) missing.push(id);
    }
    Object.assign(node, { missing });
  }
  return { nodes, find };
}

export function listOf<Key, T>(lists: Map<Key, T[]>, key: Key): T[] {
  const list = lists.get(key) ?? [];
  lists.set(key, list);
  return list;
}

function needsOf(struct: Struct): readonly ClockId[] {
  const { client, clock } = struct.id;
  const before = clock > 0 ? [{ client, clock: clock - 1 }] : [];
  if (!(struct instanceof Y.Item)) return before;
  const { origin, rightOrigin, parent } = struct;
  return [...before, ...[origin, rightOrigin, parent].filter((id) => id instanceof Y.ID)];
}

/** Finds the nodes that cover a clock. The nodes of one client id follow each other. */
function covering(nodes: readonly StructNode[], clock: number): StructNode | undefined {
  let [low, high] = [0, nodes.length - 1];
  while (low <= high) {
    const middle = (low + high) >> 1;
    const node = nodes[middle] as StructNode;
    const { id, length } = node.struct;
    if (clock < id.clock) high = middle - 1;
    else if (clock >= id.clock + length) low = middle + 1;
    else return node;
  }
  return undefined;
}

/** Marks every struct as dead that builds on a dead one, with all that its writer did later. */
function spreadDeath(nodes: readonly StructNode[], known: VoidedClocks): VoidedClocks {
  const voided = new Map(known);
  const voidedFrom = (client: number) => voided.get(client) ?? Number.POSITIVE_INFINITY;
  const builders = new Map<number, { readonly clock: number; readonly node: StructNode }[]>();
  const dead: StructNode[] = [];
  const kill = (node: StructNode) => {
    if (node.state === 'dead') return;
    node.state = 'dead';
    dead.push(node);
  };

  for (const node of nodes) {
    for (const { client, clock } of [node.struct.id, ...node.needs]) if (clock >= voidedFrom(client)) kill(node);
    for (const { client, clock } of node.needs) listOf(builders, client).push({ clock, node });
  }
  for (const list of builders.values()) list.sort((a, b) => a.clock - b.clock);

  for (let node = dead.pop(); node; node = dead.pop()) {
    const { client, clock } = node.struct.id;
    node.neededBy.forEach(kill);
    if (clock >= voidedFrom(client)) continue;
    voided.set(client, clock);
    const list = builders.get(client) ?? [];
    for (let last = list.at(-1); last && last.clock >= clock; last = list.at(-1)) {
      kill(last.node);
      list.pop();
    }
  }
  return voided;
}

/** Gives the live structs, each after those that it needs. */
function spreadLife(nodes: readonly StructNode[], places: Places): readonly StructNode[] {
  const isFree = ({ state, waitsFor, missing }: StructNode) =>
    state === 'pending' && waitsFor === 0 && missing.length === 0;
  const free = nodes.filter(isFree);
  const live: StructNode[] = [];
  for (let node = free.pop(); node; node = free.pop()) {
    node.state = 'live';
    node.depth = depthOf(node.struct, places);
    live.push(node);
    for (const next of node.neededBy) {
      next.waitsFor -= 1;
      if (isFree(next)) free.push(next);
    }
  }
  return live;
}

function depthOf(struct: Struct, places: Places): number {
  if (!(struct instanceof Y.Item)) return 0;
  const { origin, parent } = struct;
  if (origin) return depthAt(origin, places);
  return parent instanceof Y.ID ? depthAt(parent, places) + 1 : 1;
}

function depthAt(id: Y.ID, { find, doc }: Places): number {
  const node = find(id);
  if (node) return node.depth;
  let depth = 0;
  let item: unknown = Y.getItem(doc.store, id);
  while (item instanceof Y.Item) {
    depth += 1;
    item = item.parent instanceof Y.AbstractType ? item.parent._item : null;
  }
  return depth;
}
