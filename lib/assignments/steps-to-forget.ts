import type { Folded, KnownStep } from './fold.ts';
import { FINAL } from './transitions.ts';

export type StepsOfOne = Folded & { readonly steps: ReadonlyMap<string, KnownStep> };

/**
 * The steps that give way when there are too many: first those that lead nowhere, then tasks of the person who signed most. So a
 * flood pushes out itself, and no other person's tasks.
 */
export function stepsToForget(all: readonly StepsOfOne[], tooMany: number): readonly KnownStep[] {
  const loose = all.flatMap(looseSteps);
  const heaviest = mostFrequent(loose);
  const theirs = loose.filter(({ event }) => event.pubkey === heaviest);
  if (theirs.length > 0) return theirs.toSorted((a, b) => a.event.created_at - b.event.created_at).slice(0, tooMany);

  const person = mostFrequent(all.flatMap(({ steps }) => [...steps.values()]));
  const counted = all.map((one) => {
    const own = [...one.steps.values()].filter(({ event }) => event.pubkey === person).length;
    return { one, own, isFinished: own * 2 > one.steps.size && FINAL.has(one.assignment?.status ?? 'offered') };
  });
  const [oldest] = counted.filter(({ isFinished }) => isFinished).sort((a, b) => lastDate(a.one) - lastDate(b.one));
  const [largest] = counted.sort((a, b) => b.own - a.own);
  return [...((oldest ?? largest)?.one.steps.values() ?? [])];
}

/** Steps that follow no counted one. Rivals of a counted step are not among them: without them, a conflict would seem solved. */
function looseSteps({ assignment, steps }: StepsOfOne): readonly KnownStep[] {
  const reached = new Set(assignment?.history.map(({ id }) => id));
  return [...steps.values()].filter(
    ({ event, step: { previous } }) => previous !== null && !reached.has(event.id) && !reached.has(previous),
  );
}

function mostFrequent(steps: readonly KnownStep[]): string | undefined {
  const counts = new Map<string, number>();
  for (const { event } of steps) counts.set(event.pubkey, (counts.get(event.pubkey) ?? 0) + 1);
  return [...counts].sort((a, b) => b[1] - a[1])[0]?.[0];
}

const lastDate = ({ assignment }: StepsOfOne): number => assignment?.history.at(-1)?.at ?? 0;
