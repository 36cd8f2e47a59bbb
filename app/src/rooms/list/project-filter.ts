import { shortNpub } from '../../account/short-npub.ts';
import type { SavedRoom } from '../../records/saved-room.ts';

/** A project of which some rooms stand in the list. */
export type ProjectInList = {
  readonly key: string;
  readonly owner: string;
  readonly name: string;
  readonly isOwn: boolean;
  readonly rooms: ReadonlySet<string>;
};

export type ProjectChip = Pick<ProjectInList, 'key' | 'name'>;

/** The projects by which the list can be filtered. Those of the same name say whose they are. */
export function projectFilterChips(
  rooms: readonly { readonly roomId: string }[],
  projects: readonly ProjectInList[],
): readonly ProjectChip[] {
  const shown = projects.filter((project) => rooms.some(({ roomId }) => project.rooms.has(roomId)));
  const isAlone = ({ name }: ProjectInList) => shown.filter((other) => other.name === name).length === 1;
  return shown
    .map((project) => {
      const { key, owner, name, isOwn } = project;
      const whose = isOwn ? 'Yours' : `${shortNpub(owner)} ${key.slice(-6)}`;
      return { key, name: isAlone(project) ? name : `${name} · ${whose}` };
    })
    .sort((a, b) => a.name.localeCompare(b.name) || (a.key < b.key ? -1 : 1));
}

type NamedRoom = { readonly room: string; readonly name: string; readonly link: string };

/**
 * The rooms of projects in which the person has not been, once each. Their relays hear nothing of this device before it opens
 * them.
 */
export function roomsNotOpened(rooms: readonly NamedRoom[], saved: readonly SavedRoom[]): readonly SavedRoom[] {
  const known = new Set(saved.map(({ roomId }) => roomId));
  const others = new Map(rooms.filter(({ room }) => !known.has(room)).map((each) => [each.room, each]));
  return Array.from(others.values(), ({ room: roomId, name, link }) => {
    return { roomId, name, link, openedAt: 0, readAt: 0, readIds: [], invited: true };
  });
}
