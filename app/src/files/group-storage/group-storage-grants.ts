/*
 * Keeps one ledger of storage grants per room in the person's store, as a snapshot from which the
 * next visit builds the ledger again.
 */
import {
  createGrantLedger,
  type LedgerIdentity,
  type NodeGrantLedger,
} from '../../../../lib/node-grants/grant-ledger.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

const keyOf = (roomId: string) => `quendle.storage-grants.v1.${roomId}`;

/** This device's leave to use the room's storage, as it stood on the last visit. */
export function openStorageGrants(store: PersonStore, identity: LedgerIdentity): NodeGrantLedger {
  return createGrantLedger(identity, parseJson(store.get(keyOf(identity.roomId)) ?? ''));
}

export function saveStorageGrants(store: PersonStore, roomId: string, grants: NodeGrantLedger): void {
  const snapshot = grants.snapshot();
  // A ledger without events leaves no record behind, so an older snapshot cannot come back on the
  // next visit.
  if (snapshot.events.length > 0) writeRecord(store, keyOf(roomId), snapshot);
  else store.remove(keyOf(roomId));
}
