/** The people who belong to the room, as far as this device was told or has seen. */
export type Membership = {
  /** Removed by the room's authority, or by this person. They stay removed. */
  readonly removed: ReadonlySet<string>;
  remove(people: Iterable<string>): void;
  /** This person has admitted them. */
  letIn(participant: string): void;
  /** Adds all people on the authority's lists. */
  list(people: readonly string[]): void;
  /** A person uses the room's present key. That does not make them a member, but they get the next key as well. */
  saw(participant: string): void;
  wasSeen(participant: string): boolean;
  /** The room has another key. People who were only seen under the previous one may not belong to the room. */
  forgetSeen(): void;
  isMember(participant: string): boolean;
  /** Sorted. */
  members(): readonly string[];
  /** The members, and the people who were only seen. Sorted. */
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
    wasSeen: (participant) => seen.has(participant),
    forgetSeen: () => seen.clear(),
    isMember: (participant) => (letIn.has(participant) || listed.has(participant)) && !removed.has(participant),
    members: () => staying(letIn, listed),
    everybody: () => staying(letIn, listed, seen),
  };
}
