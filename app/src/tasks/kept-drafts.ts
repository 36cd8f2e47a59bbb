import type { Person } from '../account/person.ts';
import { EMPTY_DRAFT, hasWords, type TaskDraft } from './offers.ts';

/** What somebody has written about the tasks of a room and not shared. It stays with them until the window closes. */
export type RoomDrafts = {
  task: TaskDraft;
  /** By task and by what they were written for. */
  readonly notes: Map<string, string>;
};

const kept = new WeakMap<Person, Map<string, RoomDrafts>>();

const UNSHARED = 'Share or discard the task that you are writing';

export function keptDrafts(person: Person, roomId: string): RoomDrafts {
  const rooms = kept.get(person) ?? new Map<string, RoomDrafts>();
  if (!kept.has(person)) {
    kept.set(person, rooms);
    const hasUnshared = () => [...rooms.values()].some(({ task, notes }) => hasWords(task) || notes.size > 0);
    person.onClose(person.account.beforeEnd(() => (hasUnshared() ? UNSHARED : null)));
  }
  const drafts = rooms.get(roomId) ?? { task: EMPTY_DRAFT, notes: new Map() };
  rooms.set(roomId, drafts);
  return drafts;
}
