import {
  type ClosureStore,
  type NodeOperation,
  readNodeOperation,
  readStagedClosure,
  type StagedNodeClosure,
} from '../../../lib/home-node/closing.ts';
import { checkNodePairing, type NodePairing } from '../../../lib/home-node/pairing.ts';
import { readAllRecords, readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The home node that an account owns, and the rooms there that it is ending. */

const PAIRING = 'quendle.node-pair.v1.';
/** The beginnings of the records' names. The account follows, and the room or the operation. */
const CLOSING = 'quendle.node-close-pending.v1.';
const OPERATION = 'quendle.node-operation.v1.';

export const readNodePairing = (store: PersonStore, account: string): NodePairing | null =>
  readRecord(store, PAIRING + account, (value) => checkNodePairing(value, account));

export const saveNodePairing = (store: PersonStore, pairing: NodePairing): void =>
  writeRecord(store, PAIRING + pairing.owner, pairing);

/** Forgets the pairing here. The node keeps its owner, and the rooms that it has. */
export const removeNodePairing = (store: PersonStore, account: string): void => store.remove(PAIRING + account);

/** Keeps what the end of a room needs until the node has heard of it. */
export const closureStore = (store: PersonStore, roomId: string): ClosureStore => ({
  stage(closure) {
    const { node, operation } = closure.reference;
    writeRecord(store, `${OPERATION}${node.owner}.${operation}`, closure.reference);
    writeRecord(store, `${CLOSING}${node.owner}.${roomId}`, closure);
  },
  forgetRoom: ({ node }) => store.remove(`${CLOSING}${node.owner}.${roomId}`),
});

/** The end of a room that the node may not have heard of. It is said again in the same words. */
export const pendingClosure = (
  store: PersonStore,
  roomId: string,
  account: string,
  now: number,
): StagedNodeClosure | null =>
  readRecord(store, `${CLOSING}${account}.${roomId}`, (value) => readStagedClosure(value, now));

/** The ends of rooms that the node has not confirmed so far. */
export const nodeOperations = (store: PersonStore, account: string): readonly NodeOperation[] =>
  readAllRecords(store, `${OPERATION}${account}.`, readNodeOperation).flatMap(({ value }) => value ?? []);

export const removeNodeOperation = (store: PersonStore, { node, operation }: NodeOperation): void =>
  store.remove(`${OPERATION}${node.owner}.${operation}`);
