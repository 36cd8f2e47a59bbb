import type { NamedPerson } from '../../../../lib/session/people-view.ts';
import { shortNpub } from '../../account/short-npub.ts';

/** How a person is called in the room; with the name that a message gave them, in case the room knows none. */
export type PersonLabel = (participant: string, said?: string) => string;

/** Anybody can call themselves anything: where two share a name, the key tells them apart. */
export function labelPeople(people: readonly NamedPerson[]): PersonLabel {
  const names = new Map(people.map(({ participant, name }) => [participant, name]));
  /** Null for a name that several people bear. */
  const bearers = new Map<string, string | null>();
  for (const { participant, name } of people) {
    const key = name?.toLowerCase();
    if (key) bearers.set(key, bearers.has(key) ? null : participant);
  }
  return (participant, said) => {
    const name = names.get(participant) ?? said;
    if (!name) return shortNpub(participant);
    const bearer = bearers.get(name.toLowerCase());
    const isShared = bearer !== undefined && bearer !== participant;
    return isShared ? `${name} (${shortNpub(participant)})` : name;
  };
}
