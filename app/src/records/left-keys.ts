import { isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, toHex } from '../../../lib/crypto/bytes.ts';
import type { PastScope } from '../../../lib/room/epochs/past-epochs.ts';
import { readRoomEpochRecord } from './epoch-records.ts';
import { readRecord, unlessSealed, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/**
 * The keys that a room has left, as far as this device keeps messages under them: whoever has read something can read it again.
 * They are handed on to nobody. The secrets for that stand in `epoch-records.ts`, and go after a month.
 */

const LEFT = 'quendle.left-keys.v1.';

const read = (store: PersonStore, roomId: string) => readRecord(store, LEFT + roomId, readScopes) ?? [];

/** A person gets into the room also when these keys cannot be opened. */
export const readLeftKeys = (store: PersonStore, roomId: string): readonly PastScope[] =>
  unlessSealed(() => read(store, roomId), []);

/** Adds the keys under which something is kept. Another window may know further ones. */
export function keepLeftKeys(
  store: PersonStore,
  roomId: string,
  keys: readonly PastScope[],
  isNeeded: (id: string) => boolean,
): void {
  const all = new Map(read(store, roomId).map((scope) => [scope.id, scope]));
  for (const scope of keys) if (all.has(scope.id) || isNeeded(scope.id)) all.set(scope.id, scope);
  const scopes = [...all.values()].map((scope) => ({ ...scope, key: toHex(scope.key) }));
  if (scopes.length > 0) writeRecord(store, LEFT + roomId, scopes);
}

/** The ids of the keys that are too old to be handed on. What was said under them leaves this device no more. */
export function oldKeys(store: PersonStore, roomId: string): readonly string[] {
  const handedOn = readRoomEpochRecord(store, roomId)?.past ?? [];
  const since = Math.min(...handedOn.map(({ leftAt }) => leftAt));
  return readLeftKeys(store, roomId).flatMap(({ id, leftAt }) => (id !== roomId && leftAt < since ? id : []));
}

export const forgetLeftKeys = (store: PersonStore, roomId: string): void => store.remove(LEFT + roomId);

const readScopes = (value: unknown): readonly PastScope[] | null =>
  Array.isArray(value) ? value.flatMap((each) => readScope(each) ?? []) : null;

function readScope(value: unknown): PastScope | null {
  if (!isRecord(value)) return null;
  const { id, key, leftAt, lost } = value;
  if (!isHexKey(id) || !isHexKey(key) || !Number.isSafeInteger(leftAt)) return null;
  return { id, key: fromHex(key), leftAt: Number(leftAt), lost: lost === true || undefined };
}
