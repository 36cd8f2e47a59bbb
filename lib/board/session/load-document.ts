import * as Y from 'yjs';
import { deriveClientId } from '../encoding/client-ids.ts';
import { isTakenByOthers } from '../receive/identities.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { BoardView } from '../view.ts';
import { WriterFenceError } from './errors.ts';

export const BOARD_STORES = [
  'boards',
  'clients',
  'counters',
  'docState',
  'docUpdates',
  'hi',
] as const satisfies readonly StoreName[];

/** A board as it lies on the disk. */
export type StoredRows = {
  readonly counters: BoardCounters;
  readonly facts: BoardFacts;
  /** Null when `updates` go on from what was known. */
  readonly state: Uint8Array | null;
  readonly updates: readonly Uint8Array[];
  /** How far this device has written under its present counter. */
  readonly hi: number;
  /** Whether another device has the client id of that counter. */
  readonly isTaken: boolean;
};

/** What a screen shows of a board beside the document. */
export type BoardFacts = Pick<BoardView, 'localOnly' | 'creationPhase' | 'ended'> & {
  /** The person whose board it is on this device. */
  readonly person?: string | undefined;
};

/** Reads only what has come since `known`, unless the document was written anew meanwhile. Needs `BOARD_STORES`. */
export async function readBoard(rows: BoardRows, device: string, known?: BoardCounters): Promise<StoredRows> {
  const counters = await rows.get('counters');
  if (!counters) throw new WriterFenceError();
  const facts = await readFacts(rows);
  const hi = (await rows.get('hi', counters.k))?.hi ?? 0;
  const isTaken = await isTakenByOthers(rows, counters.boardId, device, counters.k);
  const found = { counters, facts, hi, isTaken };

  if (known && known.documentGeneration === counters.documentGeneration) {
    const newer = await rows.after('docUpdates', known.nextDocSeq - 1);
    const isAll = newer.length === counters.nextDocSeq - known.nextDocSeq;
    if (isAll) return { ...found, state: null, updates: newer.map(({ bytes }) => bytes) };
  }
  const state = await rows.get('docState');
  const updates = await rows.after('docUpdates', state?.throughSeq ?? 0);
  return { ...found, state: state?.bytes ?? NOTHING, updates: updates.map(({ bytes }) => bytes) };
}

/** A text that changes with each stored change of the document. */
export const documentVersion = ({ documentGeneration = 0, nextDocSeq }: BoardCounters): string =>
  `${documentGeneration} ${nextDocSeq}`;

export async function readFacts(rows: BoardRows): Promise<BoardFacts> {
  const board = await rows.get('boards');
  if (!board) return { localOnly: true };
  const { localOnly, creationPhase, ended, creator, joinedPerson } = board;
  const person = creationPhase ? creator : joinedPerson;
  return { localOnly, person, ...(creationPhase && { creationPhase }), ...(ended && { ended }) };
}

/** An update that writes and deletes nothing. */
const NOTHING = Uint8Array.of(0, 0);

/** Applies all updates in one transaction: with one for each, a long history takes twice the time. */
export function applyAll(doc: Y.Doc, { state, updates }: Pick<StoredRows, 'state' | 'updates'>): Y.Doc {
  doc.transact(() => {
    if (state) Y.applyUpdate(doc, state);
    for (const update of updates) Y.applyUpdate(doc, update);
  });
  return doc;
}

/**
 * Sets the client id under which the document goes on. When this device has written more under its own than the document knows, it must
 * never write there again: the library's random id stays then, and before the next edit the device moves on to a fresh one.
 */
export function setOwnClient(doc: Y.Doc, { counters, hi, isTaken }: StoredRows, device: string): void {
  const own = deriveClientId(counters.boardId, device, counters.k);
  if (!isTaken && Y.getState(doc.store, own) >= hi) doc.clientID = own;
}
