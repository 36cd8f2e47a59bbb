import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { isSignedBy } from '../../../../lib/chat/signed-statements.ts';
import { hasOnly, isRecord } from '../../../../lib/check.ts';
import type { GroupAdmission } from '../../../../lib/room/invitations/group-admission.ts';
import { isStorageNodeList, nodeHostOf } from '../../../../lib/room/invitations/relay-and-storage-lists.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** Where a room keeps its files. No nodes: the group has taken its storage back. */
export type StorageNodeList = {
  readonly nodes: readonly string[];
  readonly version: number;
  /** The signature of the room's authority. An invitation brings the list without it. */
  readonly sig?: string | undefined;
};

const keyOf = (roomId: string) => `quendle.room-storage.v1.${roomId}`;

/** Null when the room has no storage of its own. */
export const readRoomStorageNodes = (store: PersonStore, roomId: string): StorageNodeList | null =>
  readRecord(store, keyOf(roomId), readList);

export const saveRoomStorageNodes = (
  store: PersonStore,
  roomId: string,
  { nodes, version, sig }: StorageNodeList,
): void => writeRecord(store, keyOf(roomId), { nodes, version, sig });

/**
 * The list to save when another one has come; null when that tells nothing new. A member who brings an invitation back to the
 * relays may not have heard of the newest list: an unsigned list never takes the place of one that the authority has signed.
 */
export function mergeStorageNodeList(
  current: StorageNodeList | null,
  incoming: StorageNodeList,
): StorageNodeList | null {
  if (!current || (!current.sig && incoming.sig)) return incoming;
  if (current.sig && !incoming.sig) return null;
  return incoming.version > current.version ? incoming : null;
}

export const storageNodeListFromInvitation = ({
  storage,
  storageAt,
}: Pick<GroupAdmission, 'storage' | 'storageAt'>): StorageNodeList | null =>
  storage && { nodes: storage, version: storageAt ?? 0 };

/** What the control channel says. Null unless the room's authority has signed it. */
export function signedStorageNodeList(
  operation: OperationOf<'storage'>,
  roomId: string,
  authority: string,
): StorageNodeList | null {
  const { nodes, version, sig } = operation;
  return isSignedBy(authority, operation, roomId) ? { nodes, version, sig } : null;
}

/** A page cannot reach the others. */
export const isUsableStorageNode = (base: string): boolean =>
  nodeHostOf(base)?.endsWith('.onion') === false && base.startsWith('https:');

/** The node on which the file of that hash has this address. */
export const storageNodeFor = (bases: readonly string[], address: string, sha256: string): string | null =>
  bases.find((base) => address === `${base}/${sha256}`) ?? null;

function readList(value: unknown): StorageNodeList | null {
  if (!isRecord(value) || !hasOnly(value, ['nodes', 'version', 'sig'])) return null;
  const { nodes, version, sig } = value;
  if (!isStorageNodeList(nodes) || !Number.isSafeInteger(version) || Number(version) < 0) return null;
  if (sig === undefined) return { nodes, version: Number(version) };
  return typeof sig === 'string' && /^[0-9a-f]{128}$/.test(sig) ? { nodes, version: Number(version), sig } : null;
}
