import type { Person } from '../account/person.ts';
import { EMPTY_DRAFT, hasWords, type TaskDraft } from './offers.ts';

/** Texts about a room's tasks that the person has not shared. They stay until the window closes. */
export type RoomDrafts = {
  task: TaskDraft;
  /** Texts for the actions of tasks, by `noteKey`. */
  readonly notes: Map<string, string>;
};

/** `label` is that of the action for which the note is. */
export const noteKey = (task: string, label: string): string => `${task} ${label}`;

/** The actions of a task for which there are notes. */
export const labelsOfNotes = ({ notes }: RoomDrafts, task: string): readonly string[] =>
  [...notes.keys()].filter((key) => key.startsWith(`${task} `)).map((key) => key.slice(task.length + 1));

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
