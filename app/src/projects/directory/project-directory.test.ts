import { beforeEach, describe, expect, it, vi } from 'vitest';
import { GREY_DOT } from '../../../../lib/chat/logo-image-fixture.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createFakeClock, type FakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { createInboxRelay, type InboxRelay } from '../../people/inbox/inbox-fixture.ts';
import { createLine, createProjectPerson, emptyProjectWrap, projectWith } from './projects-fixture.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const DAY = 86_400;
const MINUTE_MS = 60_000;
const CHANGED = 'Project changed; review its current people and rooms before saving';

const random = seededRandom(1);
let clock: FakeClock;
let relay: InboxRelay;
let requests = 0;
const request = () => `request-${String(++requests).padStart(10, '0')}`;
const pass = (minutes = 1) => clock.pass(minutes * MINUTE_MS);

beforeEach(() => {
  clock = createFakeClock(undefined, settleQuickly);
  relay = createInboxRelay(clock, 'wss://a.example/');
});
const person = () => createProjectPerson(clock, random, [relay]);
type Computer = ReturnType<ReturnType<typeof person>['createComputer']>;

async function join(computer: Computer, name: string): Promise<void> {
  const project = computer.named(name);
  if (!project) throw new Error(`nobody has invited to ${name}`);
  await computer.directory.follow(project, true, project.heads, request());
}
async function change(computer: Computer, name: string, to: ReturnType<typeof projectWith>): Promise<void> {
  const project = computer.named(name);
  if (!project) throw new Error(`there is no ${name}`);
  await computer.directory.update(project, project.heads, to, request());
}

it('shows a project to a new member on all their computers, until they are taken out', async () => {
  const [ann, ben] = [person(), person()];
  const [hers, laptop, desktop] = [ann.createComputer(), ben.createComputer(), ben.createComputer()];
  await pass();
  await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  await pass();
  expect([laptop.named('Garden')?.joined, hers.named('Garden')?.joined]).toEqual([false, true]);
  await join(laptop, 'Garden');
  await pass();
  expect([laptop, desktop].map((each) => each.named('Garden')?.joined)).toEqual([true, true]);
  await change(hers, 'Garden', projectWith('Garden', ann.pubkey));
  await pass();
  expect([laptop, desktop].map((each) => each.projects[0]?.withdrawn)).toEqual([true, true]);
  await change(hers, 'Garden', projectWith('Garden', ann.pubkey, ben.pubkey));
  await pass();
  expect(desktop.named('Garden')?.joined).toBe(false);
});

it('asks the signer once for each thing that comes, whatever strangers send', async () => {
  const [ann, ben] = [person(), person()];
  const [hers, his] = [ann.createComputer(), ben.createComputer()];
  for (let count = 0; count < 128; count++) {
    relay.take(emptyProjectWrap(ann.pubkey, 'quendle.project-logo.v1', nowSeconds(clock), random));
  }
  await pass(5);
  expect(ann.phone.asked).toBe(128);
  await his.directory.create(projectWith('Garden', ben.pubkey, ann.pubkey), request());
  await pass();
  await hers.restart();
  await pass();
  expect([ann.phone.asked, hers.projects.length]).toEqual([129, 1]);
});

it('has a place for the person’s own projects and those of friends when 200 strangers invite', async () => {
  const [ann, ben] = [person(), person()];
  const [hers, his] = [ann.createComputer(), ben.createComputer()];
  await hers.restart({ isKnown: (pubkey) => pubkey === ben.pubkey });
  await pass();
  await his.directory.create(projectWith('Garden', ben.pubkey, ann.pubkey), request());
  for (let count = 0; count < 200; count++) {
    const stranger = person().createComputer();
    await clock.pass(9_000);
    const { identity } = stranger.owner;
    await stranger.directory.create(projectWith('Win', identity.pubkey, ann.pubkey), request());
    await clock.pass(1_000);
    await stranger.directory.close();
  }
  await pass(60);
  await hers.directory.create(projectWith('Beans', ann.pubkey), request());
  await join(hers, 'Garden');
  expect([hers.named('Beans')?.joined, hers.named('Garden')?.joined]).toEqual([true, true]);
  expect(hers.projects.length).toBeLessThanOrEqual(130);
});

describe('with a computer that was away', () => {
  it('lets what was changed there give way to what was changed elsewhere since', async () => {
    const [ann, ben] = [person(), person()];
    const line = createLine(clock, relay);
    const [laptop, desktop, his] = [ann.createComputer({ own: [line] }), ann.createComputer(), ben.createComputer()];
    await pass();
    await desktop.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
    await pass();
    line.setAway(true);
    await change(laptop, 'Garden', projectWith('Big garden', ann.pubkey, ben.pubkey));
    await change(laptop, 'Big garden', projectWith('Great garden', ann.pubkey, ben.pubkey));
    await change(desktop, 'Garden', projectWith('Garden', ann.pubkey));
    await pass();
    line.setAway(false);
    await pass(5);
    expect([laptop.named('Garden')?.definition?.members.length, laptop.told]).toEqual([1, [CHANGED]]);
    expect([his.projects[0]?.withdrawn, laptop.directory.snapshot().pendingSends]).toEqual([true, 0]);
  });

  it('tells a member that they are out, also when the change that took them back gives way', async () => {
    const [ann, ben] = [person(), person()];
    const line = createLine(clock, relay);
    const [laptop, desktop, his] = [ann.createComputer({ own: [line] }), ann.createComputer(), ben.createComputer()];
    let isBenReached = false;
    await laptop.restart({
      async publish({ wrap, recipient }) {
        const isThere = !line.isAway && (isBenReached || recipient !== ben.pubkey);
        if (isThere) relay.take(wrap);
        return isThere;
      },
    });
    await pass();
    await desktop.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
    await pass();
    await change(laptop, 'Garden', projectWith('Beans', ann.pubkey));
    await pass();
    line.setAway(true);
    await change(laptop, 'Beans', projectWith('Peas', ann.pubkey, ben.pubkey));
    await change(desktop, 'Beans', projectWith('Roses', ann.pubkey));
    await pass();
    expect(his.named('Garden')).toBeDefined();
    isBenReached = true;
    line.setAway(false);
    await pass(5);
    expect([laptop.named('Roses')?.definition?.members.length, his.projects[0]?.withdrawn]).toEqual([1, true]);
  });

  it('counts decisions as one that say the same', async () => {
    const [ann, ben] = [person(), person()];
    const lines = Array.from({ length: 4 }, () => createLine(clock, relay)) as [
      InboxRelay,
      InboxRelay,
      InboxRelay,
      InboxRelay,
    ];
    const [one, other] = lines.slice(0, 2).map((line) => ben.createComputer({ own: [line] })) as [Computer, Computer];
    const [hers, also] = lines.slice(2).map((line) => ann.createComputer({ own: [line] })) as [Computer, Computer];
    await pass();
    await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
    await pass();
    // neither hears of the other before it has sent its own
    await Promise.all([join(one, 'Garden'), join(other, 'Garden')]);
    await pass();
    expect([one, other].map((each) => each.named('Garden')?.joined)).toEqual([true, true]);
    await Promise.all([hers, also].map((each) => change(each, 'Garden', projectWith('Garden', ann.pubkey))));
    await pass();
    expect([one, other].map(({ projects }) => projects[0]?.withdrawn)).toEqual([true, true]);
    expect([hers, also].map((each) => each.named('Garden')?.conflicted)).toEqual([false, false]);
  });
});

it('shows devices that contradict each other until the owner decides', async () => {
  const ann = person();
  const [one, other] = [ann, ann].map(({ createComputer }) => createComputer({ own: [createLine(clock, relay)] })) as [
    Computer,
    Computer,
  ];
  await pass();
  await one.directory.create(projectWith('Garden', ann.pubkey), request());
  await pass();
  await Promise.all([
    change(one, 'Garden', projectWith('Beans', ann.pubkey)),
    change(other, 'Garden', projectWith('Peas', ann.pubkey)),
  ]);
  await pass();
  const [project] = one.projects;
  expect([project, other.projects[0]].map((each) => [each?.conflicted, each?.definition])).toEqual([
    [true, null],
    [true, null],
  ]);
  if (project) await one.directory.update(project, project.heads, projectWith('Peas', ann.pubkey), request());
  await pass();
  expect(other.named('Peas')?.conflicted).toBe(false);
});

it('shows the logo to all members, also to one who is added later and hears of it first', async () => {
  const [ann, ben, cem] = [person(), person(), person()];
  const [hers, his, cems] = [ann, ben, cem].map(({ createComputer }) => createComputer()) as [
    Computer,
    Computer,
    Computer,
  ];
  await pass();
  await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  const project = hers.named('Garden') as NonNullable<ReturnType<Computer['named']>>;
  await hers.directory.updateLogo(project, project.heads, [], GREY_DOT, request());
  await pass();
  expect(his.named('Garden')?.logo).toEqual(GREY_DOT);
  await change(hers, 'Garden', projectWith('Garden', ann.pubkey, ben.pubkey, cem.pubkey));
  await pass();
  expect([his, cems].map((each) => each.named('Garden')?.logo)).toEqual([GREY_DOT, GREY_DOT]);
  const now = hers.named('Garden') as typeof project;
  await hers.directory.updateLogo(now, now.heads, now.logoHeads, null, request());
  await pass();
  expect(cems.named('Garden')?.logo).toBeNull();
});

it('sends again what relays have lost', async () => {
  const [ann, ben] = [person(), person()];
  const [hers, his] = [ann.createComputer(), ben.createComputer()];
  await pass();
  await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  await pass();
  await his.directory.close();
  await change(hers, 'Garden', projectWith('Garden', ann.pubkey));
  await pass();
  relay.events.clear();
  await pass(25 * 60);
  await his.restart();
  await pass();
  expect(his.projects[0]?.withdrawn).toBe(true);
});

it('waits for the time of what a clock has dated ahead', async () => {
  const [ann, ben] = [person(), person()];
  const ahead = { ...clock, nowMs: () => clock.nowMs() + 10 * MINUTE_MS };
  const [hers, his] = [ann.createComputer(), ben.createComputer({ time: ahead })];
  await pass();
  await his.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  await pass();
  await hers.restart();
  await pass();
  expect(hers.projects).toEqual([]);
  await pass(10);
  expect(hers.projects.length).toBe(1);
});

it('signs anew what was signed while the clock was a year ahead', async () => {
  const [ann, ben] = [person(), person()];
  let ahead = 0;
  const time = { ...clock, nowMs: () => clock.nowMs() + ahead * 1000 };
  const [hers, his] = [ann.createComputer({ time }), ben.createComputer()];
  await pass();
  await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  await pass();
  ahead = 365 * DAY;
  await change(hers, 'Garden', projectWith('Beans', ann.pubkey));
  await pass();
  expect(his.projects[0]?.withdrawn).toBe(false);
  ahead = 0;
  await hers.restart();
  await pass();
  expect([hers.named('Beans')?.joined, his.projects[0]?.withdrawn]).toEqual([true, true]);
});

it.each([
  ['a year', 365 * DAY],
  ['three hours', DAY / 8],
])('shows what came while the clock here was %s behind, once that is right', async (_, seconds) => {
  const [ann, ben] = [person(), person()];
  let behind = seconds;
  const time = { ...clock, nowMs: () => clock.nowMs() - behind * 1000 };
  const [hers, his] = [ann.createComputer(), ben.createComputer({ time })];
  await pass();
  await hers.directory.create(projectWith('Garden', ann.pubkey, ben.pubkey), request());
  await pass();
  behind = 0;
  await pass(61);
  expect(his.named('Garden')?.joined).toBe(false);
});

it('does the same request once, and changes nothing that the caller has not seen', async () => {
  const ann = person();
  const hers = ann.createComputer();
  await expect(hers.directory.create(projectWith('Garden', ann.pubkey), request())).rejects.toThrow(
    'Wait for project history to finish loading',
  );
  await pass();
  const name = request();
  const receipt = await hers.directory.create(projectWith('Garden', ann.pubkey), name);
  expect(await hers.directory.create(projectWith('Garden', ann.pubkey), name)).toEqual(receipt);
  await expect(hers.directory.create(projectWith('Beans', ann.pubkey), name)).rejects.toThrow(
    'This request ID was used for a different project change',
  );
  const before = hers.named('Garden') as NonNullable<ReturnType<Computer['named']>>;
  hers.records.isFull = true;
  await expect(change(hers, 'Garden', projectWith('Beans', ann.pubkey))).rejects.toThrow('The disk is full.');
  expect(hers.named('Garden')).toEqual(before);
  hers.records.isFull = false;
  await change(hers, 'Garden', projectWith('Beans', ann.pubkey));
  await expect(hers.directory.update(before, before.heads, projectWith('Peas', ann.pubkey), request())).rejects.toThrow(
    CHANGED,
  );
});

it('lets its owner make a project while one of three relays is away, and not on the word of one alone', async () => {
  for (const [away, outcome] of [
    [1, 'made'],
    [2, 'Wait for project history to finish loading'],
  ] as const) {
    const relays = ['a', 'b', 'c'].map((name) => createInboxRelay(clock, `wss://${name}.example/`));
    for (const each of relays.slice(0, away)) each.setAway(true);
    const ann = createProjectPerson(clock, random, relays);
    const { directory } = ann.createComputer();
    await clock.pass(3_000);
    const making = directory.create(projectWith('Garden', ann.pubkey), request());
    expect(await making.then(() => 'made').catch(({ message }) => message)).toBe(outcome);
  }
});
