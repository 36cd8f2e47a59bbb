/** Who belongs to the room, as far as this device has been told or has seen. */
export type Membership = {
  /** By the room's authority, or by this person. They stay removed. */
  readonly removed: ReadonlySet<string>;
  remove(people: Iterable<string>): void;
  /** From the authority's lists, or because this person let them in. */
  remember(people: Iterable<string>): void;
  /** They have been here. That makes nobody a member, but they belong on the list for the next key. */
  saw(participant: string): void;
  isMember(participant: string): boolean;
  /** Everybody who should hold the room's next key, in order. */
  list(): readonly string[];
};

export function createMembership(ownParticipant: string): Membership {
  const members = new Set([ownParticipant]);
  const seen = new Set<string>();
  const removed = new Set<string>();
  return {
    removed,
    remove(people) {
      for (const participant of people) removed.add(participant);
    },
    remember(people) {
      for (const participant of people) members.add(participant);
    },
    saw: (participant) => void seen.add(participant),
    isMember: (participant) => members.has(participant) && !removed.has(participant),
    list: () => [...new Set([...members, ...seen])].filter((participant) => !removed.has(participant)).sort(),
  };
}
