import type { Participant } from '../../../../lib/session/people-view.ts';

/** The line under a room's title: which conversation is open, and who is here now. */
export function whoLine(conversation: string, here: readonly Pick<Participant, 'agent'>[]): string {
  const agents = here.filter(({ agent }) => agent).length;
  const people = here.length - agents;
  if (agents === 0) return `${conversation} · ${people} here`;
  return `${conversation} · ${count(people, 'person', 'people')}, ${count(agents, 'agent', 'agents')}`;
}

const count = (number: number, one: string, many: string) => `${number} ${number === 1 ? one : many}`;
