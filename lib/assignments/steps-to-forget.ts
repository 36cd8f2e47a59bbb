import type { Seconds } from '../flow/clock.ts';
import type { Folded, KnownStep } from './fold.ts';
import { FINAL } from './transitions.ts';

export type StepsOfOne = Folded & { readonly steps: ReadonlyMap<string, KnownStep> };

type Signer = {
  readonly pubkey: string;
  count: number;
  /** When this device first heard of the person. Their own dates may be made up, so they only count when this is the same. */
  heardAt: Seconds;
  firstAt: Seconds;
};

/** One person with more than this share of all steps floods the room. */
const LARGE_SHARE = 1 / 20;

/**
 * The steps that give way when there are too many: first those that lead nowhere, then whole tasks. A person who signed a large
 * share of all steps pushes out their own. Without such a person, a flood may come under many names, so the people who turned up
 * last give way.
 */
export function stepsToForget(all: readonly StepsOfOne[], tooMany: number): readonly KnownStep[] {
  const steps = all.flatMap((one) => [...one.steps.values()]);
  const most = steps.length * LARGE_SHARE;
  const signers = signersOf(steps).sort((a, b) => {
    if (a.count > most || b.count > most) return b.count - a.count;
    return b.heardAt - a.heardAt || b.firstAt - a.firstAt;
  });
  const places = new Map(signers.map(({ pubkey }, index) => [pubkey, index]));
  const placeOf = ({ event }: KnownStep) => places.get(event.pubkey) ?? signers.length;

  const loose = all.flatMap(looseSteps);
  if (loose.length > 0) {
    const ordered = loose.sort((a, b) => placeOf(a) - placeOf(b) || a.event.created_at - b.event.created_at);
    return ordered.slice(0, tooMany);
  }
  const [first] = signers;
  if (first && first.count > most) {
    return firstTasks(tasksOf(first.pubkey, all), Math.min(tooMany, first.count - most));
  }
  const creatorOf = ({ steps }: StepsOfOne) => [...steps.values()].find(({ step }) => step.previous === null);
  const placed = all.map((one) => ({ one, place: placeOf(creatorOf(one) as KnownStep) }));
  return firstTasks(
    placed.sort((a, b) => a.place - b.place).map(({ one }) => one),
    tooMany,
  );
}

function signersOf(steps: readonly KnownStep[]): Signer[] {
  const signers = new Map<string, Signer>();
  for (const { event, heardAt = 0 } of steps) {
    const { pubkey, created_at } = event;
    const signer = signers.get(pubkey) ?? { pubkey, count: 0, heardAt, firstAt: created_at };
    signers.set(pubkey, signer);
    signer.count += 1;
    signer.heardAt = Math.min(signer.heardAt, heardAt);
    signer.firstAt = Math.min(signer.firstAt, created_at);
  }
  return [...signers.values()];
}

/** The steps of the first tasks that have at least so many, and at least one task. */
function firstTasks(tasks: readonly StepsOfOne[], atLeast: number): readonly KnownStep[] {
  const going: KnownStep[] = [];
  for (const { steps } of tasks) {
    going.push(...steps.values());
    if (going.length >= atLeast) break;
  }
  return going;
}

/** The tasks that a person takes part in: first the oldest of those that are finished and mostly theirs. */
function tasksOf(person: string, all: readonly StepsOfOne[]): readonly StepsOfOne[] {
  const counted = all.map((one) => {
    const own = [...one.steps.values()].filter(({ event }) => event.pubkey === person).length;
    return { one, own, isFinished: own * 2 > one.steps.size && FINAL.has(one.assignment?.status ?? 'offered') };
  });
  const finished = counted.filter(({ isFinished }) => isFinished).sort((a, b) => lastDate(a.one) - lastDate(b.one));
  const others = counted.filter(({ own, isFinished }) => own > 0 && !isFinished).sort((a, b) => b.own - a.own);
  return [...finished, ...others].map(({ one }) => one);
}

/** Steps that follow no counted one. Rivals of a counted step are not among them: without them, a conflict would seem solved. */
function looseSteps({ assignment, steps }: StepsOfOne): readonly KnownStep[] {
  const reached = new Set(assignment?.history.map(({ id }) => id));
  return [...steps.values()].filter(
    ({ event, step: { previous } }) => previous !== null && !reached.has(event.id) && !reached.has(previous),
  );
}

const lastDate = ({ assignment }: StepsOfOne): number => assignment?.history.at(-1)?.at ?? 0;
