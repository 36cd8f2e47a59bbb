import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';

export const PRIVATE_CHAT = 'Private chat';

/** What a room for two is. */
export const kindOfChat = (policy: RoomPolicy | null | undefined): string =>
  policy?.quiet ? 'Quiet chat' : PRIVATE_CHAT;

/** Beside the private chat with the same person. */
export const quietTitle = (name: string): string => `Quiet: ${name}`;

/** Who is in a room now, such as "3 here". */
export function whoIsHere(here: readonly Pick<Participant, 'agent'>[]): string {
  const hasAgents = here.some(({ agent }) => agent);
  return hasAgents ? peopleAndAgents(here) : `${here.length} here`;
}

/** Such as "6 people, 1 agent". */
export function peopleAndAgents(here: readonly Pick<Participant, 'agent'>[]): string {
  const agents = here.filter(({ agent }) => agent).length;
  const people = count(here.length - agents, 'person', 'people');
  return agents === 0 ? people : `${people}, ${count(agents, 'agent', 'agents')}`;
}

const count = (number: number, one: string, many: string) => `${number} ${number === 1 ? one : many}`;
