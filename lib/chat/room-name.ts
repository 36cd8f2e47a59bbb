/*
 * Lets members rename a room, by telling the general watcher of room changes how a name is sent,
 * read and kept. A new name is cleaned before it becomes a change, and messages and kept values
 * come back through `NAMES` as a change or as null.
 */
import { sanitiseDisplayName } from '../room/names.ts';
import { type RoomChange, readKeptChange } from './change-history.ts';
import { parseControlMessage } from './control-message.ts';
import { type ChangeKind, type ChangingRoom, type WatchOptions, watchRoomChanges } from './watch-room-changes.ts';

export type RoomName = RoomChange & { readonly name: string };

export type RoomNameWatch = {
  /** Null while the room has only the name from its link. */
  current(): RoomName | null;
  /** Changes the name for all members. Throws the sentence to show. */
  rename(name: string): Promise<RoomName>;
  close(): void;
};

const NAMES: ChangeKind<RoomName> = {
  textOf: ({ name }) => name,
  read({ text, sentAt }) {
    const operation = parseControlMessage(text);
    // Other control operations come through the same channel, and null leaves them out.
    return operation?.op === 'name' ? { name: operation.name, id: operation.id, at: operation.at, sentAt } : null;
  },
  readKept(value) {
    const change = readKeptChange(value);
    // Kept data may have any shape, so the name is cleaned again, and a value without a usable
    // name is dropped.
    const name = sanitiseDisplayName((value as Partial<RoomName> | null)?.name);
    return change && name ? { ...change, name } : null;
  },
  operation: ({ name, id, at }) => ({ op: 'name', name, id, at }),
};

export function watchRoomName(room: ChangingRoom, options: WatchOptions<RoomName>): RoomNameWatch {
  const watch = watchRoomChanges(room, NAMES, options);
  return {
    current: watch.current,
    async rename(text) {
      const name = sanitiseDisplayName(text);
      // The check follows the cleaning, since a text of invisible characters has a length but
      // leaves no name.
      if (!name) throw new Error('a room name cannot be empty');
      return watch.make({ name });
    },
    close: watch.close,
  };
}
