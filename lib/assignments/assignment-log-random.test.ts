/*
 * Plays random histories of offers among three devices and checks that they end alike. One seed
 * drives both keys and choices, so a run named in a failure can be played again. The random phase
 * notes the requests seen waiting to be sent. Then the devices come back, waiting offers are
 * confirmed or let go, and the final views are compared with those notes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import { authoritySk, createWorld } from '../session/session-fixture.ts';
import { createLaptop, newIdentity } from './assignment-log-fixture.ts';
import type { AssignmentOperation } from './step.ts';
import type { Assignment } from './transitions.ts';

// Vitest lifts these mocks above the imports, so the log under test already loads the quicker
// modules.
vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.TASKS_FIRST_RUN, 30);
const STEPS = 30;
const DAY_MS = 86_400_000;
const executor = 'executor-0000000001';

beforeEach(() => {
  for (const way of ['info', 'warn'] as const) vi.spyOn(console, way).mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

/** Ann offers cards to Ben on two computers. Pages close, lines break, and all of them are off for weeks. */
async function play(seed: number): Promise<void> {
  const random = seededRandom(seed);
  seedKeys(random);
  // An empty list gives undefined in spite of the cast, so callers with a list that may be empty
  // test the result. With three devices, 0.5 gives index 1.
  const pick = <T>(all: readonly T[]) => all[Math.floor(random() * all.length)] as T;
  const world = createWorld();
  const { clock } = world;
  const ann = newIdentity();
  // Both computers sign as the same person but keep separate records.
  const hers = [0, 1].map(() => createLaptop(world, 'Ann', ann, { authoritySk }));
  const ben = createLaptop(world, 'Ben');
  const all = [...hers, ben];
  const open = new Set(all);
  const changedCards = new Set<string>();
  /** Requests that a device once had kept to send, and what they say. */
  const promised = new Map<string, AssignmentOperation>();
  let requests = 0;
  for (const each of all) await each.comes();

  async function submit(by: (typeof all)[number], operation: AssignmentOperation, task?: Assignment) {
    const request = `request-${String(++requests).padStart(10, '0')}`;
    // Only offers come from a card. Once the request is in changedCards, holds gives false and the
    // offer must not be sent.
    const holds = operation.op === 'create' ? () => !changedCards.has(request) : undefined;
    const step = { operation, request, assignment: task?.id, head: task?.head, holds };
    // some are refused, since the task has changed or the history is still read
    Promise.resolve(by.log().submit?.(step)).catch(() => {});
    await clock.pass(1000);
  }
  const someTask = (of: (typeof all)[number]) => pick(of.log().snapshot().assignments);
  const hereOf = (people: typeof all) => pick(people.filter((each) => open.has(each)));

  // Repeated entries are weights: of 12 entries, 2 offer a card, 3 let Ben act and 1 sleeps, so an
  // offer is tried in about one step of six.
  const steps: readonly (() => unknown)[] = [
    ...Array.from({ length: 2 }, () => () => {
      const by = hereOf(hers);
      // The count makes the words of each submission unique, from Card 0 on. The text search at
      // the end depends on that.
      const objective = `Card ${requests}`;
      return by && submit(by, { op: 'create', objective, criteria: 'It is done', owner: ben.pubkey });
    }),
    ...Array.from({ length: 3 }, () => () => {
      const task = open.has(ben) && someTask(ben);
      if (!task) return;
      if (task.status === 'offered') return submit(ben, { op: 'claim', executor, next: `Begin ${requests}` }, task);
      return submit(ben, { op: 'result', executor, summary: 'Done', evidence: `Words ${requests}` }, task);
    }),
    () => {
      const by = hereOf(hers);
      const task = by && someTask(by);
      return (
        task &&
        submit(by, { op: 'stop', reason: `Reason ${requests}`, purpose: pick(['cancel', 'handoff'] as const) }, task)
      );
    },
    () => {
      // Closed devices are asked too, since their last log still answers and an offer may still
      // wait there.
      const [request] = pick([...promised].filter(([, { op }]) => op === 'create')) ?? [];
      // only while no device has sent it: afterwards the card may change as it likes
      const isWaiting = all.some((each) =>
        each
          .log()
          .snapshot()
          .unsent.some(({ step }) => step.request === request),
      );
      if (request && isWaiting) changedCards.add(request);
    },
    ...Array.from({ length: 2 }, () => () => pick(all).connects(random() < 0.5)),
    ...Array.from({ length: 2 }, () => async () => {
      const one = pick(all);
      // Delete is true only for an open device, so this one line both asks and closes.
      if (open.delete(one)) await one.goes();
      else {
        await one.comes();
        open.add(one);
      }
    }),
    () => clock.sleep(random() * 35 * DAY_MS),
  ];
  for (let step = 0; step < STEPS; step++) {
    await pick(steps)();
    await clock.pass(1000);
    for (const each of open) {
      // Noted after each step, because a waiting request may be gone from the list a step later.
      for (const { step } of each.log().snapshot().unsent) promised.set(step.request, step.operation);
    }
  }

  for (const each of all) {
    // The line returns before the page opens, so the device comes in connected.
    await each.connects(true);
    if (!open.has(each)) await each.comes();
  }
  await clock.pass(180_000);
  // Ann looks at her cards again
  for (const each of hers) {
    for (const { event, step, review } of each.log().snapshot().unsent) {
      expect(review, `run ${seed}: only offers still wait`).toBe('again');
      const { request, operation } = step;
      const holds = () => !changedCards.has(request);
      // The same request with a fresh holds confirms the kept offer instead of making a second
      // one.
      if (holds()) await each.log().submit?.({ request, operation, holds });
      else await each.log().letGo(event.id);
    }
  }
  await clock.pass(180_000);

  const tasks = ben.log().snapshot().assignments;
  for (const each of all) {
    expect(each.log().snapshot().unsent, `run ${seed}: nothing waits`).toEqual([]);
    expect(each.sees(), `run ${seed}: all see the same`).toEqual(ben.sees());
  }
  // Words count as kept if they are in a task or among the steps that a device has given up.
  const told = JSON.stringify([tasks, ...all.map((each) => each.log().givenUp())]);
  for (const [request, operation] of promised) {
    const isThere = told.includes(JSON.stringify(operation));
    // Works both ways: an offer of a changed card must be absent, and every other noted step must
    // be present. Claims, results and stops never enter changedCards.
    expect(isThere, `run ${seed}: ${JSON.stringify(operation)} is there`).toBe(!changedCards.has(request));
  }
}

// The time limit grows with the runs: 30 seeds give 60,000 + 60,000 = 120,000 ms.
test(
  'whatever computers are off or cut off, offers of unchanged cards arrive, and no words are lost',
  async () => {
    for (const run of SEEDS) await play(run);
  },
  60_000 + SEEDS.length * 2_000,
);
