import { setApart } from '../../../../lib/ui/set-apart.ts';
import { labelPeople, type PersonLabel } from '../../conversation/log/person-label.ts';
import type { KnownPeople } from '../../people/known-people.ts';
import type { ProjectsSnapshot } from '../directory/project-directory.ts';
import type { ProjectView } from '../directory/project-view.ts';
import type { ProjectMember } from '../records/definition.ts';

const counted = (count: number, one: string, many: string) => `${count} ${count === 1 ? one : many}`;

/**
 * How the members of a project are called: as the reader knows them, or else as the owner has written. Any stranger can own a project
 * and choose the names in it, so the key stands beside a name that looks like that of another person.
 */
export const labelMembers = (
  members: readonly Pick<ProjectMember, 'pubkey' | 'name'>[],
  { nameOf, inRooms }: Pick<KnownPeople, 'nameOf' | 'inRooms'>,
): PersonLabel =>
  labelPeople(
    members.map(({ pubkey, name = null }) => ({ participant: pubkey, name: nameOf(pubkey) ?? name })),
    undefined,
    inRooms.known,
  );

/** Under the name of a project. */
export function projectLine({ definition, owner }: ProjectView, account: string, nameOf: PersonLabel): string {
  const whose = owner === account ? 'Your project' : `Shared by ${setApart(nameOf(owner))}`;
  if (!definition) return whose;
  const agents = definition.members.filter(({ kind }) => kind === 'agent').length;
  const people = counted(definition.members.length - agents, 'person', 'people');
  const who = agents > 0 ? `${people}, ${counted(agents, 'agent', 'agents')}` : people;
  const rooms = counted(definition.rooms.length, 'room', 'rooms');
  return [whose, who, rooms, ...(definition.archived ? ['Archived'] : [])].join(' · ');
}

/** How it stands with all of them. Null when there is nothing to say. */
export function projectsStatus({ error, isReady, pendingSends }: ProjectsSnapshot): string | null {
  if (error) return error;
  if (!isReady) return 'Loading your projects…';
  if (pendingSends === 0) return null;
  const waiting = counted(pendingSends, 'encrypted delivery', 'encrypted deliveries');
  return `${waiting} awaiting relay confirmation. Retry when connected.`;
}

export const invitationsLabel = (count: number): string =>
  count === 0 ? 'Projects…' : `Projects · ${counted(count, 'invitation', 'invitations')}`;
