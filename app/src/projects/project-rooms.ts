import { readLink } from '../../../lib/home-node/any-link.ts';
import { isClosedTo } from '../../../lib/room/access/room-policy.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import type { ProjectView } from './directory/project-view.ts';
import { isLinkForAll, type ProjectRoom } from './records/definition.ts';

/** A room of a project in which the person takes part. */
export type RoomOfProject = ProjectRoom & { readonly project: ProjectView };

/** Whether all members of a project may get this link. A room that lists its people is for them alone. */
export const mayBeShared = (link: string): boolean => isLinkForAll(link) && !readLink(link)?.policy?.members;

/** Once for each project that has them. A room that lists its people shows only to those. */
export const roomsOfProjects = (projects: readonly ProjectView[], account: string): readonly RoomOfProject[] =>
  projects
    .filter(({ joined, definition }) => joined && definition && !definition.archived)
    .flatMap((project) => (project.definition?.rooms ?? []).map((room) => ({ ...room, project })))
    .filter(({ link }) => !isClosedTo(readLink(link)?.policy, [account]));

type ProjectAtDoor = {
  readonly room: string;
  readonly name: string;
  readonly projectName: string;
  readonly image: StillImage | null;
};

const fragmentOf = (link: string) => URL.parse(link)?.hash.slice(1) || null;

/**
 * What the project says of the room to which a link leads. `roomId`: it is known already which room that is. Null where projects
 * don't agree on it, and where several have the room.
 */
export function projectRoomForLink(
  link: string,
  rooms: readonly RoomOfProject[],
  roomId: string | null = null,
): ProjectAtDoor | null {
  const fragment = fragmentOf(link);
  const found = fragment === null ? [] : rooms.filter((each) => fragmentOf(each.link) === fragment);
  if (fragment === null || (roomId !== null && found.some(({ room }) => room !== roomId))) return null;
  const [entry, ...others] = roomId === null ? found : rooms.filter(({ room }) => room === roomId);
  if (!entry || others.length > 0) return null;
  const { room, name, project } = entry;
  return { room, name, projectName: project.definition?.name ?? '', image: project.logo };
}
