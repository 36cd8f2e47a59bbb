/*
 * Checks how signed steps are folded into the state of an assignment, and how a store with a limit
 * chooses the steps it forgets. Most tests sign a chain in which each step names the one before
 * it, then fold chosen parts of that chain and look at the status, the head and the refused steps.
 * The last two go through the store instead, which folds each assignment that gets steps and then
 * makes space. They pass a small limit so that a few signed steps overfill it.
 */
import { expect, test } from 'vitest';
import { ann, ben, create, createHistory, eve, executor, person, ROOM } from './assignment-fixture.ts';
import { foldAssignment, type KnownStep } from './fold.ts';
import { createKnownAssignments } from './known-assignments.ts';
import type { AssignmentOperation } from './step.ts';

const fold = (steps: readonly KnownStep[], removed: readonly string[] = []) =>
  foldAssignment(steps, ROOM, (person) => removed.includes(person));
const claim = { op: 'claim', executor, next: 'Fetch the rake' } as const;
const progress = { op: 'progress', executor, text: 'One row', next: 'The other' } as const;
const cancel = { op: 'stop', reason: 'Rain', purpose: 'cancel' } as const;

/**
 * Signs a chain of three steps: Ann creates, Ben claims, Ben reports progress. It also returns the
 * signer, so that a test can add a step at any point of the same chain, such as a second one after
 * the claim.
 */
async function begun() {
  const sign = createHistory();
  const made = await sign(ann, create, null);
  const started = await sign(ben, claim, made, { seconds: 10 });
  const went = await sign(ben, progress, started, { seconds: 20 });
  return { sign, made, started, went };
}

test('all devices give steps the same ids, and work out the same assignment from any order of them', async () => {
  const { sign, made, started, went } = await begun();
  // A Nostr event id is a hash over the author, time, kind, tags and content. These fixed values
  // therefore break when a step is written differently, even if folding still works, and devices
  // with differing ids could not follow each other's steps.
  expect([made, started, went].map(({ event }) => event.id)).toEqual([
    '530aea00b45c09494e008cae09439bf5cb058aa695f49e8db3f36a31d3b94109',
    '4c9dd7590320aac5b36ac38b3629f7d0db672ae9a70087cf077364d3ac949169',
    '73bf349bed1afab3e3a3362ec52f848d98045a8b5990406507cdbd8c6d583c5b',
  ]);
  // The third order holds the first step twice. Folding indexes steps by event id, so the copy
  // collapses into one; otherwise two steps without a predecessor would count as a conflict.
  for (const steps of [
    [made, started, went],
    [went, made, started],
    [started, went, made, made],
  ]) {
    expect(fold(steps).assignment).toMatchObject({ status: 'running', head: went.event.id, progress: 'One row' });
  }
  // Both this stop and Ben's progress follow the claim, and each is valid alone. Neither is
  // applied: the head stays at the claim, and only the status and the next action change.
  const stopped = await sign(ann, cancel, started, { seconds: 21 });
  expect(fold([stopped, went, started, made]).assignment).toMatchObject({
    status: 'conflicted',
    head: started.event.id,
    next: 'Conflicting updates; execution must stop for reconciliation',
  });
});

test('creator and owners pass the work on, and each can take only their own steps', async () => {
  const again = 'executor-0000000002';
  const stop = { op: 'stop', reason: 'Ben is ill', purpose: 'handoff' } as const;
  const result = { op: 'result', executor, summary: 'Sown', evidence: 'See the photo' } as const;
  // The operation is a function because accepting or rejecting has to name the id of the result,
  // which exists only once the previous row is signed.
  type Row = readonly [by: typeof ann, operation: (resultId: string) => AssignmentOperation, status: string];
  const way: readonly Row[] = [
    [ben, () => claim, 'running'],
    [ben, () => ({ op: 'block', executor, question: 'How deep?' }), 'blocked'],
    [ann, () => ({ op: 'answer', text: 'A thumb' }), 'running'],
    [ben, () => result, 'review'],
    [ann, (id) => ({ op: 'reject', result: id, reason: 'One row is missing' }), 'offered'],
    [ben, () => ({ ...claim, executor: again }), 'running'],
    [ann, () => stop, 'stopping'],
    [ben, () => ({ op: 'release', executor: again, evidence: 'The rake is back' }), 'stopped'],
    [ann, () => ({ op: 'assign', owner: eve.pubkey, ownerDevice: eve.device, reason: 'Please go on' }), 'offered'],
    [eve, () => claim, 'running'],
    [eve, () => result, 'review'],
    [ann, (id) => ({ op: 'accept', result: id }), 'accepted'],
  ];
  const sign = createHistory();
  const steps = [await sign(ann, create, null)];
  for (const [by, operation, status] of way) {
    const last = steps.at(-1) ?? null;
    const next = operation(last?.event.id ?? '');
    // The same operation on the same head is signed by each of the two other people. It must be
    // refused, not merely ignored, and must not move the head. These steps are never pushed, so
    // the chain goes on with the right signer only.
    for (const other of [ann, ben, eve].filter((person) => person !== by)) {
      const foreign = await sign(other, next, last);
      expect(fold([...steps, foreign])).toMatchObject({ refused: [foreign], assignment: { head: last?.event.id } });
    }
    steps.push(await sign(by, next, last));
    expect(fold(steps).assignment?.status).toBe(status);
  }
  const { assignment } = fold(steps);
  // The way holds three claims, two by Ben and one by Eve, which gives attempt 3. The answer from
  // Ben's first run is gone by then. The history has one entry for each applied step: the creation
  // and the twelve rows make 13.
  expect(assignment).toMatchObject({ attempt: 3, owner: eve.pubkey, answer: undefined, next: 'Result accepted' });
  expect(assignment?.history).toHaveLength(steps.length);
});

test('a step that names another run or result, or comes from another device, never counts', async () => {
  const { sign, made, started } = await begun();
  // Keeps Ben's keys and changes only the device, so that a refusal can come only from the
  // assignment being bound to his own device.
  const otherDevice = Object.assign({}, ben, { device: eve.device });
  const bound = createHistory();
  const forDevice = await bound(ann, { ...create, ownerDevice: ben.device }, null);
  const wrong: readonly (readonly KnownStep[])[] = [
    [made, started, await sign(ben, { ...progress, executor: 'executor-0000000009' }, started)],
    [made, started, await sign(ann, { op: 'accept', result: made.event.id }, started)],
    [forDevice, await bound(otherDevice, claim, forDevice)],
  ];
  for (const steps of wrong) expect(fold(steps).refused).toEqual([steps.at(-1)]);
});

test('only a step of the creator or the owner shows that an earlier one is missing', async () => {
  const { sign, made, started, went } = await begun();
  // Without the first step nobody is known to be creator or owner, so the gap cannot be reported
  // as incomplete.
  expect(fold([started, went])).toEqual({ assignment: null, isIncomplete: false, refused: [] });
  // Ben's progress names the claim, which is left out here. Ben is the owner, so his step proves
  // the gap, while the status stays at the last step that can be reached.
  expect(fold([made, went])).toMatchObject({ assignment: { status: 'offered' }, isIncomplete: true });
  // Eve's step also names a missing one, but she is neither creator nor owner. If it counted,
  // anyone in the room could make an assignment look incomplete.
  const stray = await sign(eve, progress, went);
  expect(fold([made, started, stray])).toMatchObject({ assignment: { status: 'running' }, isIncomplete: false });
});

test('a member who was removed changes no task any more', async () => {
  const { sign, made, started, went } = await begun();
  const late = { isLate: true };
  const removed = [ben.pubkey];
  // this device gets Ben's first step only after he was removed
  const heardLate = { ...started, ...late };
  // A late step counts only when a step that is not late, by the creator or an owner, leads back
  // to it. Nothing follows the claim here, so the task stays offered.
  expect(fold([made, heardLate], removed).assignment?.status).toBe('offered');
  const stopped = await sign(ann, cancel, started);
  // Ann's stop names the late claim, which shows that it was there in time. The claim then counts
  // although Ben is removed, because no member's step competes with it.
  expect(fold([made, heardLate, stopped], removed).assignment?.status).toBe('stopping');
  // Ben adds a step beside Ann's, to bring the task into conflict
  const beside = await sign(ben, progress, started, late);
  expect(fold([made, started, stopped, beside], removed).assignment?.status).toBe('stopping');
  // Here Ben's progress is not late, so it is a valid rival to the stop. Among rivals, steps of
  // current members go before those of removed ones, so Ann's stop wins and no conflict arises.
  expect(fold([made, started, went, stopped], removed).assignment?.status).toBe('stopping');
});

test('a member who floods a room with steps pushes out their own', async () => {
  const { made, started, went } = await begun();
  const known = createKnownAssignments(ROOM, () => false, 6);
  known.add([made, started, went]);
  const sign = createHistory();
  const flood: KnownStep[] = [];
  for (let count = 0; count < 6; count++) flood.push(await sign(eve, progress, went));
  // Gives each step its own assignment and a predecessor that does not exist. Folding can neither
  // apply nor refuse such steps, so only the limit can remove them.
  const stray = flood.map((step, at) => {
    const previous = String(at).repeat(64);
    return Object.assign({}, step, {
      step: Object.assign({}, step.step, { assignment: `stray-${previous}`, previous }),
    });
  });
  const { forgotten } = known.add(stray);
  // Three steps and six strays make 9 with a limit of 6, so 3 have to go, and all of them must be
  // Eve's.
  expect([forgotten.length, new Set(forgotten.map(({ event }) => event.pubkey))]).toEqual([3, new Set([eve.pubkey])]);
  expect(known.all()).toMatchObject([{ status: 'running', progress: 'One row' }]);

  // tasks that Eve gives herself, one after the other
  for (let count = 0; count < 8; count++) {
    // These are complete assignments and not strays, so a valid first step must not protect a
    // flood either.
    const own = Object.assign({}, create, { owner: eve.pubkey });
    known.add([await createHistory(eve, count * 10)(eve, own, null)]);
  }
  expect(known.all().some(({ creator }) => creator === ann.pubkey)).toBe(true);
});

test('people who turn up in crowds, each with one task, push out themselves and not the member who has most', async () => {
  // The limit of 45 is below the 63 steps that come together here: three of one task, and one from
  // each of 60 newcomers.
  const known = createKnownAssignments(ROOM, () => false, 45);
  const history = createHistory();
  const made = await history(ann, create, null, { seconds: 10, heardAt: 1 });
  const started = await history(ben, claim, made, { seconds: 20, heardAt: 1 });
  known.add([made, started, await history(ben, progress, started, { seconds: 30, heardAt: 1 })]);
  const crowd = await Promise.all(
    Array.from({ length: 60 }, (_, index) => {
      const one = person(100 + index);
      // their own dates lie before all others
      return createHistory(one)(one, create, null, { heardAt: 2 });
    }),
  );
  const { forgotten } = known.add(crowd);
  // 63 steps less the limit of 45 leaves 18 to forget. The progress text shows that the last step
  // of the older task has survived, not just its creation.
  expect([forgotten.length, known.assignment(made.step.assignment)?.progress]).toEqual([18, 'One row']);
  // a full store still takes the next step of a member who has long been there
  const next = await createHistory(ann, 50)(ann, create, null, { seconds: 40, heardAt: 3 });
  known.add([next]);
  // The store was full at 45, so the new step forces another one out. Neither Ann's running task
  // nor her new one may be the one that goes.
  expect([made, next].map(({ step }) => known.assignment(step.assignment)?.status)).toEqual(['running', 'offered']);
});
