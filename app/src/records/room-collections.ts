import type { LargeRecordStore, LargeRecords } from '../../../lib/storage/large-records.ts';

/**
 * The kinds of records that grow with a room. They lie under the room's id, apart for each person who is in it on this device.
 */
const KINDS = { tasks: 'tasks of ', board: 'board of ', recording: 'recording of ' } as const;

export const roomCollection = (
  records: Pick<LargeRecordStore, 'of'>,
  what: keyof typeof KINDS,
  roomId: string,
  participant: string,
): LargeRecords => records.of(roomId, KINDS[what] + participant);

export async function forgetCollections(
  records: Pick<LargeRecordStore, 'forgetKind'>,
  roomId: string,
  participant: string,
): Promise<void> {
  for (const kind of Object.values(KINDS)) await records.forgetKind(roomId, kind + participant);
}
