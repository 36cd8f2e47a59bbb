/*
 * Plays random histories of shared projects and checks that all computers agree once the relays
 * are back. Each run draws its keys, ids, steps and delays from one seeded source and moves a fake
 * clock, so its seed is enough to repeat it. After the steps come three long quiet rounds for
 * sending what is left, and only then are the views compared: first between the computers of one
 * person, then between owners and everybody else.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seedKeys } from '../../../../testing/seeded-keys.ts';
import { seeds } from '../../../../testing/seeds.ts';
import { createInboxRelay } from '../../people/inbox/inbox-fixture.ts';
import { createLine, createProjectPerson, projectWith } from './projects-fixture.ts';

// Vitest lifts these calls above the imports, so the fixture and all that it imports get the quick
// replacements too.
vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.PROJECT_FIRST_RUN, 50);
const STEPS = 40;
const MINUTE_MS = 60_000;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
// Also takes back the `randomUUID` of the last run. Between runs of one test, the next `play` puts
// its own in place.
afterEach(() => void vi.restoreAllMocks());

/** Three people with two computers each, of which some are away now and then. */
async function play(seed: number): Promise<void> {
  // Everything draws from this one stream, so one more or one fewer draw anywhere changes the rest
  // of the run for every seed.
  const random = seededRandom(seed);
  seedKeys(random);
  // the same seed has to give the same ids, by which simultaneous changes are ordered
  const digits = () => Math.floor(random() * 1e9);
  vi.spyOn(crypto, 'randomUUID').mockImplementation(() => `${digits()}-${digits()}-0-0-${digits()}`);
  const below = (most: number) => Math.floor(random() * most);
  // For an empty list this is undefined in spite of its type: `below(0)` is 0, and nothing is
  // there. Hence the steps check `project` before they use it.
  const pick = <T>(all: readonly T[]) => all[below(all.length)] as T;
  const clock = createFakeClock(undefined, settleQuickly);
  const relay = createInboxRelay(clock, 'wss://a.example/');
  const people = Array.from({ length: 3 }, () => createProjectPerson(clock, random, [relay]));
  const computers = people.flatMap((person) =>
    Array.from({ length: 2 }, () => {
      // Each computer has a line of its own, so one can be away while the other computer of the
      // same person is not.
      const line = createLine(clock, relay);
      return { person, line, computer: person.createComputer({ own: [line] }) };
    }),
  );
  let requests = 0;
  // The name of a project is built before its request is counted: `Project 0` goes with
  // `request-0000000001`.
  const request = () => `request-${String(++requests).padStart(10, '0')}`;
  const some = () => people.filter(() => random() < 0.6).map(({ pubkey }) => pubkey);
  await clock.pass(MINUTE_MS);

  // Repeated entries are weights. Of eleven, three change a project and two join or leave, so a
  // change comes up in about 3 of 11 steps.
  const steps: readonly (() => unknown)[] = [
    () => {
      const { person, computer } = pick(computers);
      const members = new Set([person.pubkey, ...some()]);
      return computer.directory.create(projectWith(`Project ${requests}`, ...members), request());
    },
    ...Array.from({ length: 3 }, () => () => {
      const { person, computer } = pick(computers);
      // Chosen from what this computer shows, which may be out of date. Its heads go along, so two
      // computers of one owner can change the same state and contradict each other.
      const project = pick(computer.projects.filter(({ owner }) => owner === person.pubkey));
      const members = new Set([person.pubkey, ...some()]);
      return (
        project &&
        computer.directory.update(project, project.heads, projectWith(`Project ${requests}`, ...members), request())
      );
    }),
    ...Array.from({ length: 2 }, () => () => {
      const { person, computer } = pick(computers);
      const project = pick(computer.projects.filter(({ owner, definition }) => definition && owner !== person.pubkey));
      return project && computer.directory.follow(project, random() < 0.7, project.heads, request());
    }),
    () => pick(computers).line.setAway(random() < 0.5),
    () => pick(computers).line.setAway(false),
    () => pick(computers).computer.restart(),
    async () => {
      // Goes on in about one case of five, which makes a loss rare: about one step in 55.
      if (random() > 0.2) return;
      // what one relay loses while it gets the rest, nobody can notice
      await clock.pass(MINUTE_MS);
      for (const { events } of [relay, ...computers.map(({ line }) => line)]) events.clear();
    },
    () => clock.pass(below(600) * MINUTE_MS),
  ];
  for (let step = 0; step < STEPS; step++) {
    // some are refused, since others have changed the project
    const done = Promise.resolve(pick(steps)()).catch(() => {});
    // Zero, one or two seconds, while a wrap can take up to four to be published. So the next step
    // may begin while earlier wraps are still under way.
    await clock.pass(below(3) * 1000);
    await done;
  }

  for (const { line } of computers) line.setAway(false);
  // what did not leave is sent when somebody asks, and what relays have lost within a day
  for (let day = 0; day < 3; day++) {
    for (const { computer } of computers) computer.directory.retry();
    // Longer than a day, so that whatever is due daily comes due in each round.
    await clock.pass(25 * 60 * MINUTE_MS);
  }

  // Heads stand for the content: the same ids mean the same history. Sorting takes out the order
  // in which a computer lists its projects.
  const shown = ({ computer }: (typeof computers)[number]) =>
    computer.projects
      .filter(({ withdrawn }) => !withdrawn)
      .map(({ key, heads, joined }) => [key, ...heads, joined].join(' '))
      .sort();
  for (const person of people) {
    const [one, other] = computers.filter((each) => each.person === person) as [
      (typeof computers)[number],
      (typeof computers)[number],
    ];
    expect(shown(one), `run ${seed}: two computers of one person`).toEqual(shown(other));
  }
  // Both computers of an owner contribute, so a project is checked from each. Those without a
  // definition, withdrawn or contradictory, have no members to check against.
  const own = computers.flatMap(({ person, computer }) =>
    computer.projects.filter(({ owner, definition }) => definition && owner === person.pubkey),
  );
  for (const { key, heads, definition } of own) {
    for (const { person, computer } of computers) {
      // May be undefined. For a member that fails the check, while for somebody outside it is as
      // good as a project without a definition.
      const theirs = computer.projects.find((project) => project.key === key);
      const isMember = definition?.members.some(({ pubkey }) => pubkey === person.pubkey) ?? false;
      if (isMember) expect(theirs?.heads, `run ${seed}: a member has what the owner has`).toEqual(heads);
      else expect(theirs?.definition ?? null, `run ${seed}: whoever is out sees nothing`).toBeNull();
    }
  }
  // Compared as a list of zeros, one for each computer, so a failure shows which of them still
  // holds something.
  const pending = computers.map(({ computer }) => computer.directory.snapshot().pendingSends);
  expect(pending, `run ${seed}: all has left`).toEqual(pending.map(() => 0));
  for (const { computer } of computers) await computer.directory.close();
}

test(
  'whatever people do on computers that are away now and then, all see the same projects in the end',
  async () => {
    for (const run of SEEDS) await play(run);
  },
  60_000 + SEEDS.length * 2_000,
);
