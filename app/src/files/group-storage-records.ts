import { hasOnly, isRecord } from '../../../lib/check.ts';
import { createGrantLedger, type LedgerIdentity, type NodeGrantLedger } from '../../../lib/node-grants/grant-ledger.ts';
import { isStorageNodeList } from '../../../lib/room/invitations/relay-and-storage-lists.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { parseJson, readRecord, writeRecord } from '../room-records/records.ts';

/** Where a room keeps its files. No nodes: the group has taken its storage back. */
export type RoomStorageRecord = {
  readonly nodes: readonly string[];
  readonly version: number;
  /** Of the room's authority. An invitation brings the list without it. */
  readonly sig?: string;
};

const storageKey = (roomId: string) => `quendle.room-storage.v1.${roomId}`;
const grantsKey = (roomId: string) => `quendle.storage-grants.v1.${roomId}`;

/** Null when the room has no storage of its own. */
export const readRoomStorage = (store: KeyValueStore, roomId: string): RoomStorageRecord | null =>
  readRecord(store, storageKey(roomId), readStorage);

export const saveRoomStorage = (store: KeyValueStore, roomId: string, record: RoomStorageRecord): void =>
  writeRecord(store, storageKey(roomId), record);

export function newerRoomStorage(
  one: RoomStorageRecord | null,
  other: RoomStorageRecord | null,
): RoomStorageRecord | null {
  if (!one || !other) return one ?? other;
  return other.version > one.version ? other : one;
}

function readStorage(value: unknown): RoomStorageRecord | null {
  if (!isRecord(value) || !hasOnly(value, ['nodes', 'version', 'sig'])) return null;
  const { nodes, version, sig } = value;
  if (!isStorageNodeList(nodes) || !Number.isSafeInteger(version) || Number(version) < 0) return null;
  if (sig === undefined) return { nodes, version: Number(version) };
  return typeof sig === 'string' && /^[0-9a-f]{128}$/.test(sig) ? { nodes, version: Number(version), sig } : null;
}

/** This device's leave to use the room's storage, as it stood on the last visit. */
export function openStorageGrants(store: KeyValueStore, identity: LedgerIdentity): NodeGrantLedger {
  return createGrantLedger(identity, parseJson(store.get(grantsKey(identity.roomId)) ?? ''));
}

export function saveStorageGrants(store: KeyValueStore, roomId: string, grants: NodeGrantLedger): void {
  const snapshot = grants.snapshot();
  if (snapshot.events.length > 0) writeRecord(store, grantsKey(roomId), snapshot);
  else store.remove(grantsKey(roomId));
}
