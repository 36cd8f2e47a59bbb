import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import type { ProjectView } from '../directory/project-view.ts';
import { mayBeShared } from '../project-rooms.ts';
import type { ProjectDefinition, ProjectMember, ProjectRoom } from '../records/definition.ts';

export type PersonToAdd = { readonly pubkey: string; readonly name: string | null; readonly isAgent: boolean };

export type RoomToAdd = { readonly roomId: string; readonly link: string; readonly title: string };

/** What somebody is choosing for a project. */
type ProjectDraft = {
  readonly members: ReadonlyMap<string, ProjectMember>;
  readonly rooms: ReadonlyMap<string, ProjectRoom>;
};

/** A project whose devices contradict each other is chosen anew, as a new one is. */
export function draftOf(project: ProjectView | null, owner: PersonToAdd, offered: RoomToAdd | null): ProjectDraft {
  const { members = [memberFrom(owner)], rooms = [] } = project?.definition ?? {};
  const more = offered && mayBeShared(offered.link) ? [roomFrom(offered)] : [];
  return {
    members: new Map(members.map((member) => [member.pubkey, member])),
    rooms: new Map([...rooms, ...more].map((room) => [room.room, room])),
  };
}

/** The epoch is for whoever signs it. */
export function memberFrom({ pubkey, name, isAgent }: PersonToAdd): ProjectMember {
  const shown = sanitiseDisplayName(name);
  return { pubkey, kind: isAgent ? 'agent' : 'person', ...(shown && { name: shown }), epoch: 1 };
}

export const roomFrom = ({ roomId, title, link }: RoomToAdd): ProjectRoom => ({
  room: roomId,
  name: sanitiseDisplayName(title) ?? 'Project room',
  link,
});

/** Throws what is missing. */
export function definitionFrom({ members, rooms }: ProjectDraft, typed: string, archived: boolean): ProjectDefinition {
  const name = sanitiseDisplayName(typed);
  if (!name) throw new Error('Give this project a name.');
  return { name, members: [...members.values()], rooms: [...rooms.values()], archived, authorityRevision: 1 };
}

/** Adds it, or takes it out. */
export function toggle<Value>(all: ReadonlyMap<string, Value>, key: string, value: Value): ReadonlyMap<string, Value> {
  const next = new Map(all);
  if (!next.delete(key)) next.set(key, value);
  return next;
}
