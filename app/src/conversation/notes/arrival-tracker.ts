type Person = { readonly participant: string };

export type PresenceChange<Somebody> = { readonly person: Somebody; readonly arrived: boolean };

export type ArrivalTracker<Somebody extends Person> = {
  /** Tells who came, then who left. What it is given without `announce` is only taken note of. */
  update(here: readonly Somebody[], nowMs: number, announce: boolean): readonly PresenceChange<Somebody>[];
  /** When somebody who is missing will have left, in milliseconds. Null while nobody is missing. */
  readonly nextCheck: number | null;
};

/** A connection that breaks off is back by then. */
const DEPARTURE_GRACE_MS = 30_000;

/** `knowsAll`: the room was empty before, so whoever is there at the first look has just come. */
export function createArrivalTracker<Somebody extends Person>(knowsAll: boolean): ArrivalTracker<Somebody> {
  let isReady = knowsAll;
  let known = new Map<string, Somebody>();
  const missingSince = new Map<string, number>();

  return {
    update(people, nowMs, announce) {
      const here = new Map(people.map((person) => [person.participant, person]));
      if (!isReady || !announce) {
        isReady = true;
        known = here;
        missingSince.clear();
        return [];
      }
      const arrived = [...here.values()].filter(({ participant }) => !known.has(participant));
      for (const [participant, person] of here) {
        known.set(participant, person);
        missingSince.delete(participant);
      }
      const left: Somebody[] = [];
      for (const [participant, person] of known) {
        if (here.has(participant)) continue;
        const since = missingSince.get(participant) ?? nowMs;
        missingSince.set(participant, since);
        if (nowMs - since < DEPARTURE_GRACE_MS) continue;
        left.push(person);
        known.delete(participant);
        missingSince.delete(participant);
      }
      return [
        ...arrived.map((person) => ({ person, arrived: true })),
        ...left.map((person) => ({ person, arrived: false })),
      ];
    },
    get nextCheck() {
      return missingSince.size > 0 ? Math.min(...missingSince.values()) + DEPARTURE_GRACE_MS : null;
    },
  };
}
