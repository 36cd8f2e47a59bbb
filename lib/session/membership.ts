/** Who belongs to the room, as far as this device has been told or has seen. */
export type Membership = {
  /** By the room's authority, or by this person. They stay removed. */
  readonly removed: ReadonlySet<string>;
  remove(people: Iterable<string>): void;
  /** This person let them in. */
  letIn(participant: string): void;
  /** All whom the authority's lists name. */
  list(people: readonly string[]): void;
  /** They speak under the room's present key. That makes nobody a member, but they belong on the list for the next key. */
  saw(participant: string): void;
  /** The room has another key. Those who were only seen under the one before may be nobody's guests. */
  forgetSeen(): void;
  isMember(participant: string): boolean;
  /** In order. */
  members(): readonly string[];
  /** The members, and those who were seen. In order. */
  everybody(): readonly string[];
};

export function createMembership(ownParticipant: string): Membership {
  const letIn = new Set([ownParticipant]);
  let listed: ReadonlySet<string> = new Set();
  const seen = new Set<string>();
  const removed = new Set<string>();
  const staying = (...groups: readonly Iterable<string>[]) =>
    [...new Set(groups.flatMap((people) => [...people]))].filter((participant) => !removed.has(participant)).sort();

  return {
    removed,
    remove(people) {
      for (const participant of people) removed.add(participant);
    },
    letIn: (participant) => void letIn.add(participant),
    list(people) {
      listed = new Set(people);
    },
    saw: (participant) => void seen.add(participant),
    forgetSeen: () => seen.clear(),
    isMember: (participant) => (letIn.has(participant) || listed.has(participant)) && !removed.has(participant),
    members: () => staying(letIn, listed),
    everybody: () => staying(letIn, listed, seen),
  };
}
