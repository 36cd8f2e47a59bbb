import { foldAssignment, type KnownStep } from './fold.ts';
import { type StepsOfOne, stepsToForget } from './steps-to-forget.ts';
import type { Assignment } from './transitions.ts';

/** All assignments of a room, as far as this device has their steps. */
export type KnownAssignments = {
  step(eventId: string): KnownStep | undefined;
  steps(): Iterable<KnownStep>;
  assignment(id: string): Assignment | null;
  /** All assignments in the order of their ids. The array stays the same until one changes. */
  all(): readonly Assignment[];
  /** The ids of assignments that lack steps here. */
  incomplete(): readonly string[];
  /** The state of an assignment after one more step. */
  tryStep(known: KnownStep): Assignment | null;
  /** Adds steps, and forgets those that can never count. */
  add(steps: readonly KnownStep[]): StepChanges;
  /** Works out all assignments again after a member was removed. Gives the steps that are forgotten by that. */
  foldAnew(): readonly KnownStep[];
};

export type StepChanges = {
  readonly kept: readonly KnownStep[];
  readonly forgotten: readonly KnownStep[];
};

const MOST_STEPS = 20_000;

export function createKnownAssignments(
  roomId: string,
  isRemoved: (person: string) => boolean,
  mostSteps = MOST_STEPS,
): KnownAssignments {
  const groups = new Map<string, Map<string, KnownStep>>();
  const folded = new Map<string, StepsOfOne>();
  const byId = new Map<string, KnownStep>();
  let sorted: readonly Assignment[] | null = null;

  function fold(id: string): readonly KnownStep[] {
    sorted = null;
    const steps = groups.get(id) ?? new Map<string, KnownStep>();
    const { assignment, isIncomplete, refused } = foldAssignment(steps.values(), roomId, isRemoved);
    folded.set(id, { assignment, isIncomplete, refused, steps });
    for (const step of refused) forget(step);
    return refused;
  }

  function forget({ event, step }: KnownStep): void {
    byId.delete(event.id);
    const steps = groups.get(step.assignment);
    steps?.delete(event.id);
    if (steps?.size !== 0) return;
    groups.delete(step.assignment);
    folded.delete(step.assignment);
  }

  function makeSpace(): readonly KnownStep[] {
    const forgotten: KnownStep[] = [];
    while (byId.size > mostSteps) {
      const going = stepsToForget([...folded.values()], byId.size - mostSteps);
      for (const step of going) forget(step);
      const left = new Set(going.map(({ step }) => step.assignment).filter((id) => groups.has(id)));
      forgotten.push(...going, ...[...left].flatMap(fold));
    }
    return forgotten;
  }

  return {
    step: (eventId) => byId.get(eventId),
    steps: () => byId.values(),
    assignment: (id) => folded.get(id)?.assignment ?? null,
    all() {
      sorted ??= [...folded.values()]
        .flatMap(({ assignment }) => assignment ?? [])
        .sort((a, b) => (a.id < b.id ? -1 : 1));
      return sorted;
    },
    incomplete: () => [...folded].flatMap(([id, { isIncomplete }]) => (isIncomplete ? [id] : [])),
    tryStep(known) {
      const steps = groups.get(known.step.assignment)?.values() ?? [];
      return foldAssignment([...steps, known], roomId, isRemoved).assignment;
    },
    add(steps) {
      for (const known of steps) {
        const { assignment } = known.step;
        const group = groups.get(assignment) ?? new Map<string, KnownStep>();
        groups.set(assignment, group.set(known.event.id, known));
        byId.set(known.event.id, known);
      }
      const refused = [...new Set(steps.map(({ step }) => step.assignment))].flatMap(fold);
      const forgotten = [...refused, ...makeSpace()];
      return { kept: steps.filter(({ event }) => byId.has(event.id)), forgotten };
    },
    foldAnew: () => [...groups.keys()].flatMap(fold),
  };
}
