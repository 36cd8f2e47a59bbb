import type { ProjectsSnapshot } from '../directory/project-directory.ts';
import { memberOf, type ProjectView } from '../directory/project-view.ts';

const counted = (count: number, one: string, many: string) => `${count} ${count === 1 ? one : many}`;

/** Under the name of a project. */
export function projectLine(
  { definition, owner }: ProjectView,
  account: string,
  nameOf: (pubkey: string, called?: string) => string,
): string {
  const called = definition ? memberOf(definition, owner)?.name : undefined;
  const whose = owner === account ? 'Your project' : `Shared by ${nameOf(owner, called)}`;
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
