import type { Person } from '../account/person.ts';
import { EMPTY_DRAFT, hasWords, type TaskDraft } from './offers.ts';

/** Texts about a room's tasks that the person has not shared. They stay until the window closes. */
export type RoomDrafts = {
  task: TaskDraft;
  /** Texts for the actions of tasks, by `noteKey`. */
  readonly notes: Map<string, string>;
  /** The notes that come from steps which never reached the room, by the same keys. */
  readonly givenUp: Map<string, GivenUpNote>;
};

type GivenUpNote = { readonly eventId: string; readonly text: string };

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
    const hasUnshared = () => [...rooms.values()].some((drafts) => hasWords(drafts.task) || hasOwnNotes(drafts));
    person.onClose(person.account.beforeEnd(() => (hasUnshared() ? UNSHARED : null)));
  }
  const drafts = rooms.get(roomId) ?? { task: EMPTY_DRAFT, notes: new Map(), givenUp: new Map() };
  rooms.set(roomId, drafts);
  return drafts;
}

/** This device also keeps a step that was given up, so its note need not keep the person here. */
const hasOwnNotes = ({ notes, givenUp }: RoomDrafts): boolean =>
  [...notes].some(([key, text]) => givenUp.get(key)?.text !== text);
