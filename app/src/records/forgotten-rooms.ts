import { readAllRecords, unlessSealed, writeRecord } from './records.ts';
import { type PersonStore, partsOf } from './stores.ts';

/** Rooms that are being forgotten. That takes many steps, and the program may end in the middle of them. */

const FORGOTTEN = 'quendle.forgotten-room.v1.';

export const beginForgetting = (store: PersonStore, roomId: string): void =>
  writeRecord(store, FORGOTTEN + roomId, true);

/** Ends the forgetting of a room, because nothing of it is left, or the person wants it again. */
export function endForgetting(store: PersonStore, roomId: string): void {
  const name = FORGOTTEN + roomId;
  // the mark is removed only where there is one, since each removal is written to the disk
  if (unlessSealed(() => store.get(name), '') !== null) store.remove(name);
}

/** The rooms whose forgetting has not ended. A record that cannot be read counts as none, or it would cost the person a room. */
export const unfinishedRooms = (store: PersonStore): readonly string[] =>
  readAllRecords(store, FORGOTTEN, (value) => value === true || null).flatMap(({ id, value }) => (value ? [id] : []));

/** Tells of each room that another window of the program has forgotten. */
export function onForgottenRoom(
  window: Pick<Window, 'addEventListener'>,
  signal: AbortSignal,
  forgotten: (roomId: string) => void,
): void {
  const hear = ({ key, newValue }: StorageEvent) => {
    const { name } = partsOf(key ?? '');
    if (name.startsWith(FORGOTTEN) && newValue === null) forgotten(name.slice(FORGOTTEN.length));
  };
  window.addEventListener('storage', hear, { signal });
}
