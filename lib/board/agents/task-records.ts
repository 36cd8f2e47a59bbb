import { createLargeRecordStore, LARGE_RECORDS_DATABASE, type LargeRecords } from '../../storage/large-records.ts';

/** The chat page keeps other things of the same person: these go with their boards. */
const accountOf = (person: string) => `boards of ${person}`;

const kindIn = (roomId: string) => `tasks in ${roomId}`;

/** The records of a person's board work that they gave to agents, in a room that they have chosen for that. */
export const taskRecords = (person: string, roomId: string): LargeRecords =>
  createLargeRecordStore().of(accountOf(person), kindIn(roomId));

export const forgetTasksIn = (person: string, roomId: string): Promise<void> =>
  createLargeRecordStore().forgetKind(accountOf(person), kindIn(roomId));

export async function forgetTasks(person: string): Promise<void> {
  const isAny = (await indexedDB.databases()).some(({ name }) => name === LARGE_RECORDS_DATABASE);
  if (isAny) await createLargeRecordStore().forgetAccount(accountOf(person));
}
