import { isHexKey, isRecord } from '../../check.ts';
import type { BoardRows } from '../store/rows.ts';
import type { BoardRecordBody } from './check-record.ts';

/** The owners of the devices that go on into an epoch. */
export type CarriedOwners = {
  /** The owners by the beginnings of the devices' keys, as records name them. Two people may have keys that begin alike. */
  readonly owners: ReadonlyMap<string, readonly string[]>;
  /** False where this device knows only those whom it has heard. */
  readonly complete: boolean;
};

/** For a device that comes into an epoch late: others may have heard more devices than this one. */
export const UNKNOWN_OWNERS: CarriedOwners = { owners: new Map(), complete: false };

export type CarriedProblem = 'carried-bound' | 'carried-unattributed' | 'carried-non-member' | 'carried-per-member';

const MOST_DEVICES = 128;
const MOST_DEVICES_EACH = 4;

/** Null when the record carries on no more devices than its members have. */
export function checkCarriedDevices(
  { members, keep }: Pick<BoardRecordBody, 'members' | 'keep'>,
  { owners, complete }: CarriedOwners,
): CarriedProblem | null {
  if (keep.length > Math.min(MOST_DEVICES, MOST_DEVICES_EACH * members.length)) return 'carried-bound';
  const devices = new Map(members.map(({ p }) => [p, 0]));
  for (const device of new Set(keep)) {
    const people = new Set(owners.get(device));
    if (people.size === 0 && complete) return 'carried-unattributed';
    const staying = [...people].filter((person) => devices.has(person));
    if (complete ? staying.length < people.size : people.size > 0 && staying.length === 0) return 'carried-non-member';
    for (const person of staying) devices.set(person, (devices.get(person) ?? 0) + 1);
  }
  return [...devices.values()].some((count) => count > MOST_DEVICES_EACH) ? 'carried-per-member' : null;
}

const rowId = (boardId: string, epoch: number) => `keeper:carried-owners:${boardId}:${epoch}`;

export async function writeCarriedOwners(
  { device }: BoardRows,
  boardId: string,
  epoch: number,
  { owners, complete }: CarriedOwners,
): Promise<void> {
  await device.put({ id: rowId(boardId, epoch), owners: [...owners], complete });
}

/** The owners of each epoch for which they were stored. */
export async function readCarriedOwners(
  { device }: BoardRows,
  boardId: string,
  epochs: readonly number[],
): Promise<ReadonlyMap<number, CarriedOwners>> {
  const found = new Map<number, CarriedOwners>();
  for (const epoch of epochs) {
    const row = await device.get(rowId(boardId, epoch));
    if (!isRecord(row) || !Array.isArray(row.owners) || !row.owners.every(isOwned)) continue;
    found.set(epoch, { owners: new Map(row.owners), complete: row.complete !== false });
  }
  return found;
}

const isOwned = (value: unknown): value is readonly [device: string, people: readonly string[]] =>
  Array.isArray(value) && typeof value[0] === 'string' && Array.isArray(value[1]) && value[1].every(isHexKey);
