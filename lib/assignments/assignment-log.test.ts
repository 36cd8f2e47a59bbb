/*
 * Checks the assignment log from outside, through members who work in a simulated room. Each test
 * gets a new world, lets its people come in, has them take steps, and compares the returned status
 * or error sentence with what the other devices then see. Trouble is made at the edges: lines are
 * cut, relays lose or refuse events, the room changes its key, and clocks jump. Nothing moves
 * until the test passes time, so the waits between steps matter as much as their order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLateLine } from '../../testing/late-line.ts';
import { createRelayOnClock } from '../../testing/relay-on-clock.ts';
import { A, B, C } from '../../testing/scripted-pool.ts';
import { ScriptedSocket } from '../../testing/scripted-socket.ts';
import { nowSeconds } from '../flow/clock.ts';
import { signEvent } from '../nostr/event.ts';
import { RelayPool } from '../nostr/relay-pool.ts';
import { KINDS } from '../room/kinds.ts';
import { authoritySk, createWorld, type World } from '../session/session-fixture.ts';
import { openAssignmentLog } from './assignment-log.ts';
import { createLaptop, createWorker, newIdentity } from './assignment-log-fixture.ts';

const MINUTE = 60_000;
const executor = 'executor-0000000001';
const give = (owner: string, objective = 'Tea') => ({ op: 'create', objective, criteria: 'It is hot', owner }) as const;
const claim = { op: 'claim', executor, next: 'Boil water' } as const;
const result = { op: 'result', executor, summary: 'Done', evidence: 'Taste it' } as const;
const cancel = { op: 'stop', reason: 'Nobody is thirsty', purpose: 'cancel' } as const;
/**
 * Compared word for word with the error in the log's snapshot.
 */
const CHANGED = 'This assignment changed. Review its current state before acting.';

let world: World;

beforeEach(() => {
  world = createWorld();
  vi.spyOn(console, 'info').mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

/**
 * Ann holds the room's authority key, so tests change the room's key or let somebody in through
 * her.
 */
const createAnn = (identity = newIdentity()) => createWorker(world, 'Ann', { room: { authoritySk } }, identity);

test('a member does the task that another one gave them, and a request that is repeated counts once', async () => {
  const [ann, ben] = [createAnn(), createWorker(world, 'Ben')];
  await ann.comes();
  await ben.comes();
  const request = 'the-same-request-1';
  expect(await ann.does(give(ben.pubkey), { request })).toBe('offered');
  // The log finds the earlier step by its request, sends nothing and answers with the task as it
  // stands.
  expect(await ann.does(give(ben.pubkey), { request })).toBe('offered');
  expect(await ann.does(give(ben.pubkey, 'Cake'), { request })).toBe('Request ID already used for different work');
  expect(await ann.does(claim)).toBe('This update is not permitted in the current assignment state');
  // Read before Ben claims, so it is out of date by the time Ann cancels with it below.
  const head = ben.newest()?.head ?? '';
  expect(await ben.does(claim)).toBe('running');
  expect(await ann.does(cancel, { head })).toBe('Assignment version changed');
  expect(await ben.does(result)).toBe('review');
  expect(await ann.does({ op: 'accept', result: ann.newest()?.result?.id ?? '' })).toBe('accepted');
  expect(ben.sees()).toEqual(['Tea: accepted']);
});

test('a step that was not sent goes out under the new key, and only its own task waits for it', async () => {
  const [ann, eve] = [createAnn(), createWorker(world, 'Eve')];
  const ben = createLaptop(world, 'Ben');
  for (const person of [ann, ben, eve]) await person.comes();
  await ann.does(give(ben.pubkey));
  await ben.connects(false);
  expect(await ben.does(claim)).toBe('no relay');
  // One unsent step blocks its task, since a second would have to build on one that the room does
  // not have yet.
  expect(await ben.does(claim)).toBe('Resolve the pending assignment send before another update');
  // A new task has an id of its own, so the waiting claim does not block it.
  expect(await ben.does(give(ben.pubkey, 'Cake'))).toBe('no relay');
  // The key changes while Ben is cut off, so his two steps were made under the old one.
  await ann.room().rekey({ removed: [eve.pubkey] });
  await world.clock.pass(MINUTE);
  // Ben closes the page before his line returns. The steps must therefore come from his kept
  // records, not from memory.
  await ben.goes();
  await ben.connects(true);
  await ben.comes();
  await world.clock.pass(MINUTE);
  // Sorted, because the order in which the two steps arrive is not part of the promise.
  expect(ann.sees().sort()).toEqual(['Cake: offered', 'Tea: running']);
  expect(ben.log().snapshot().unsent).toEqual([]);
});

test('a step that waited gives way to a later one from another device of its author', async () => {
  const identity = newIdentity();
  const [desktop, ben] = [createAnn(identity), createWorker(world, 'Ben')];
  const laptop = createLaptop(world, 'Ann', identity);
  for (const device of [desktop, laptop, ben]) await device.comes();
  await desktop.does(give(ben.pubkey));
  await ben.does(claim);
  await ben.does(result);
  await laptop.connects(false);
  // This cancel builds on Ben's result, just as the desktop's acceptance does below. Only one of
  // them can follow it, and the acceptance reaches the room first.
  expect(await laptop.does(cancel)).toBe('no relay');
  expect(await laptop.does(give(ben.pubkey, 'Cake'))).toBe('no relay');
  await desktop.does({ op: 'accept', result: desktop.newest()?.result?.id ?? '' });
  await laptop.connects(true);
  await world.clock.pass(MINUTE);
  for (const device of [laptop, desktop, ben]) {
    expect(device.sees().toSorted()).toEqual(['Cake: offered', 'Tea: accepted']);
  }
  // The overtaken step no longer waits, and the error tells the person why.
  expect(laptop.log().snapshot()).toMatchObject({ unsent: [], error: CHANGED });
});

test('words in a step that an assignment has overtaken stay on the device until the person lets go of them', async () => {
  const ann = createAnn();
  const ben = createLaptop(world, 'Ben');
  await ann.comes();
  await ben.comes();
  await ann.does(give(ben.pubkey));
  await ben.does(claim);
  await ben.connects(false);
  expect(await ben.does(result)).toBe('no relay');
  // Ben's result was built on his claim. This stop now follows the claim, so the result no longer
  // fits when his line returns.
  expect(await ann.does({ op: 'stop', reason: 'Clara is free', purpose: 'handoff' })).toBe('stopping');
  await ben.connects(true);
  await world.clock.pass(MINUTE);
  expect(ann.sees()).toEqual(['Tea: stopping']);
  // A new log shows that the given-up step was read from the records.
  await ben.goes();
  await ben.comes();
  const [step, ...others] = ben.log().givenUp();
  expect([step?.step.operation, others, ben.log().snapshot().unsent]).toEqual([result, [], []]);
  await ben.log().letGo(step?.event.id ?? '');
  // Searches the raw records for the evidence text, to show that letting go also erases the words
  // from the device.
  const kept = [...(await ben.records.all()).values()];
  expect([ben.log().givenUp(), kept.some((text) => text.includes('Taste it'))]).toEqual([[], false]);
});

test('a step that a busy relay refuses goes out by itself after a pause', async () => {
  const transport = world.relay.connect();
  // Kept before Object.assign replaces it on the same object.
  const { publish } = transport;
  let busy = 0;
  const ann = createWorker(world, 'Ann', {
    room: { authoritySk },
    device: {
      transport: Object.assign(transport, {
        // With busy at 2, two sends are refused and the third goes through. Below zero the counter
        // still lets sends pass.
        publish: (event: never) => (busy-- > 0 ? Promise.reject(new Error('error: busy')) : publish(event)),
      }),
    },
  });
  await ann.comes();
  // Set only after Ann has come in, so that nothing sent on entering uses up the refusals.
  busy = 2;
  expect(await ann.does(give(ann.pubkey))).toBe('error: busy');
  expect(ann.log().snapshot().unsent).toMatchObject([{ hasFailed: true }]);
  // Nobody submits again here: the log's own retry has to deliver the step and clear the error.
  await world.clock.pass(MINUTE);
  expect(ann.log().snapshot()).toMatchObject({ unsent: [], error: null });
  expect(ann.sees()).toEqual(['Tea: offered']);
});

test('a step that is too long for the relay is refused, and no task waits for it', async () => {
  const transport = Object.assign(world.relay.connect(), {
    // Measures the content of the event, which is longer than the words in it: an objective of
    // 1,000 characters already goes over 4,000.
    checkSize({ content }: { readonly content: string }) {
      if (content.length > 4000) throw new Error('This message is too long');
    },
  });
  const ann = createWorker(world, 'Ann', { device: { transport } });
  await ann.comes();
  expect(await ann.does(give(ann.pubkey, 'x'.repeat(1000)))).toBe('This message is too long');
  // The refused step is not kept as unsent, so it cannot hold up a task.
  expect(ann.log().snapshot().unsent).toEqual([]);
  expect(await ann.does(give(ann.pubkey))).toBe('offered');
});

test('a member can give a task also when their device’s pass has run out', async () => {
  const ann = createAnn();
  await ann.comes();
  // the computer has slept for 40 days
  world.clock.setBack(-40 * 24 * 60 * MINUTE);
  expect(await ann.does(give(ann.pubkey))).toBe('offered');
});

test('an offer whose card has changed is withdrawn only when no relay has it', async () => {
  const ben = createWorker(world, 'Ben');
  const ann = createLaptop(world, 'Ann', newIdentity(), { authoritySk });
  await ann.comes();
  await ben.comes();
  // The log calls holds again when it is about to send, so the test can change the card while the
  // offer waits.
  let isSame = true;
  const holds = () => isSame;
  const request = 'offer-of-a-card-01';
  await ann.connects(false);
  expect(await ann.does(give(ben.pubkey), { request, holds })).toBe('no relay');
  const [first] = ann.log().snapshot().unsent;
  // Changed before the line returns, so the retry already finds another card.
  isSame = false;
  await ann.connects(true);
  await world.clock.pass(MINUTE);
  expect(ann.log().snapshot().unsent).toEqual([]);
  expect(ben.sees()).toEqual([]);
  // the card is again as it was reviewed
  isSame = true;
  expect(await ann.does(give(ben.pubkey), { request, holds })).toBe('offered');
  // The id is that of the first event, so the withdrawn offer was kept and sent as it was. Signing
  // it anew would give a later date and thus another id.
  expect(ben.newest()?.head).toBe(first?.event.id);
});

test('an offer from a window that was closed waits until the person has looked at its card again', async () => {
  const ben = createWorker(world, 'Ben');
  const ann = createLaptop(world, 'Ann', newIdentity(), { authoritySk });
  await ann.comes();
  await ben.comes();
  const request = 'offer-of-a-card-01';
  // A function cannot be kept in the records. After the page closes, the log knows that the offer
  // was reviewed but can no longer ask whether its card is the same.
  const holds = () => true;
  await ann.connects(false);
  expect(await ann.does(give(ben.pubkey), { request, holds })).toBe('no relay');
  await ann.goes();
  // A negative amount puts the clock ahead, here by 35 days.
  world.clock.setBack(-35 * 24 * 60 * MINUTE);
  await ann.connects(true);
  await ann.comes();
  await world.clock.pass(MINUTE);
  expect(ann.log().snapshot()).toMatchObject({ unsent: [{ review: 'again' }], error: null });
  expect(ben.sees()).toEqual([]);
  // The repeated request brings a new holds, which releases the kept offer.
  expect(await ann.does(give(ben.pubkey), { request, holds })).toBe('offered');
  expect(ben.sees()).toEqual(['Tea: offered']);
});

test('a member who comes in later gets earlier tasks, and steps that relays have lost', async () => {
  const [ann, ben, clara] = [createAnn(), createWorker(world, 'Ben'), createWorker(world, 'Clara')];
  const eve = createWorker(world, 'Eve');
  for (const person of [ann, ben, eve]) await person.comes();
  await ann.does(give(ben.pubkey));
  await ben.does(claim);
  await ben.goes();
  await ann.does(give(ben.pubkey, 'Cake'));
  // A new key brings a new stream. Each log reads it and sends again those of its own steps that
  // it does not find there. Ben is away, so his claim can return only with him.
  await ann.room().rekey({ removed: [eve.pubkey] });
  await world.clock.pass(MINUTE);
  await ben.comes();
  expect(ben.sees().sort()).toEqual(['Cake: offered', 'Tea: running']);
  // Gives Ben's device time to send his claim again before Clara comes in.
  await world.clock.pass(MINUTE);
  ann.room().letIn(clara.pubkey);
  await clara.comes();
  await world.clock.pass(MINUTE);
  expect(clara.sees().sort()).toEqual(['Cake: offered', 'Tea: running']);
  expect(await clara.does(give(ann.pubkey, 'Milk'))).toBe('offered');
});

test('steps that relays have lost come back, also after one that a relay refuses and those of a member who was removed', async () => {
  const ann = createLaptop(world, 'Ann', newIdentity(), { authoritySk });
  const [ben, eve] = [createWorker(world, 'Ben'), createWorker(world, 'Eve')];
  for (const each of [ann, ben, eve]) await each.comes();
  // Ben leaves before the first task, so what he sees at the end must come from the relay.
  await ben.goes();
  await ann.does(give(eve.pubkey));
  await eve.does(claim);
  expect(await ann.does(cancel)).toBe('stopping');
  await ann.does(give(ben.pubkey, 'Cake'));
  // Taken before the key changes, since the channel has another stream afterwards.
  const { stream } = ann.room().dataChannel('assignments');
  await ann.room().rekey({ removed: [eve.pubkey] });
  await world.clock.pass(MINUTE);
  const isOfTasks = ({ tags }: (typeof world.relay.events)[number]) =>
    tags.some(([, value]) => value === stream || value === ann.room().dataChannel('assignments').stream);
  // The filter makes a new list, so losing events does not disturb the loop.
  for (const { id } of world.relay.events.filter(isOfTasks)) world.relay.lose(id);
  let refused = 1;
  // The counter moves only for task events, so exactly the first of those is refused and other
  // traffic passes.
  world.relay.refuse = (event) => (isOfTasks(event) && refused-- > 0 ? { error: new Error('error: busy') } : null);
  // A returning connection makes the log read again and look for lost steps.
  await ann.connects(false);
  await ann.connects(true);
  await world.clock.pass(12 * MINUTE);
  // Four steps were made: two offers, Eve's claim and Ann's cancel. One was refused, which leaves
  // three.
  expect(world.relay.events.filter(isOfTasks)).toHaveLength(3);
  // the next time, also the refused one
  await ann.connects(false);
  await ann.connects(true);
  await world.clock.pass(MINUTE);
  await ben.comes();
  await world.clock.pass(MINUTE);
  // Tea can be stopping only if Eve's claim came back too. Ann's device has to return it, as Eve
  // is no longer in the room.
  expect(ben.sees().toSorted()).toEqual(['Cake: offered', 'Tea: stopping']);
});

test('a member who was removed can neither begin a task nor change one', async () => {
  const [ann, ben] = [createAnn(), createWorker(world, 'Ben')];
  const line = createLateLine(world.relay.connect());
  const eve = createWorker(world, 'Eve', { device: { transport: line } });
  for (const person of [ann, ben, eve]) await person.comes();
  await ann.does(give(eve.pubkey));
  await ben.goes();
  // Eve does not hear of the new key, so her device goes on as if she were still a member.
  line.keepBack(({ kind }) => kind === KINDS.ROOM_REKEY);
  await ann.room().rekey({ removed: [eve.pubkey] });
  // This is only Eve's own view. What counts is what Ben finds below.
  expect(await eve.does(claim)).toBe('running');
  expect(await eve.does(give(ann.pubkey, 'Watches'))).toBe('offered');
  await ben.comes();
  await world.clock.pass(MINUTE);
  expect(ben.sees()).toEqual(['Tea: offered']);
  // An offered task is cancelled at once, while a claimed one would first be stopping. So Eve's
  // claim did not count for Ann either.
  expect(await ann.does(cancel)).toBe('cancelled');
  expect(ben.sees()).toEqual(['Tea: cancelled']);
});

/** The tasks that a device finds while it only watches the room. */
async function watch({ pubkey, records, room }: ReturnType<typeof createWorker>): Promise<readonly string[]> {
  // Inherits the real channel but has no voice. The log then reads the kept records, writes none
  // and sends nothing.
  const channel = Object.create(room().dataChannel('assignments'), { voice: { value: null } });
  const log = openAssignmentLog({ channel, records, participant: pubkey, device: '', signer: null });
  await world.clock.pass(MINUTE);
  return log.snapshot().assignments.map(({ objective }) => objective);
}

test('strangers who send 1,000 events with the channel’s tag hide no task from a device that watches the room', async () => {
  const [ann, ben] = [createAnn(), createWorker(world, 'Ben')];
  await ann.comes();
  await ann.does(give(ben.pubkey));
  const tags = [['d', ann.room().dataChannel('assignments').stream]];
  const junk = { kind: KINDS.CHAT, created_at: nowSeconds(world.clock), tags, content: 'junk' };
  const one = signEvent(junk, new Uint8Array(32).fill(9));
  // Ids are the index in hex, padded to 64 digits: 255 ends in ff after 62 zeros.
  const ids = Array.from({ length: 1000 }, (_, index) => index.toString(16).padStart(64, '0'));
  // Put straight into the relay's list. One signed event is copied under 1,000 ids, which spares
  // signing each.
  (world.relay.events as (typeof one)[]).push(...ids.map((id) => Object.assign({}, one, { id })));
  // Enters without opening the tasks, so that the watching log is the only one.
  await ben.enters();
  expect(await watch(ben)).toEqual(['Tea']);
});

test('a step that was dated a year ahead hides no later one from a device that watches the room', async () => {
  const clara = newIdentity();
  // Adds 31,536,000 seconds to the date before signing, so the signature fits the wrong date.
  const signEvent: typeof clara.signEvent = (event) =>
    clara.signEvent(Object.assign({}, event, { created_at: event.created_at + 365 * 24 * 60 * 60 }));
  const [ann, ben] = [createAnn(), createWorker(world, 'Ben')];
  const early = createWorker(world, 'Clara', {}, Object.assign({}, clara, { signEvent }));
  for (const person of [ann, ben, early]) await person.comes();
  await early.does(give(ben.pubkey, 'Cake'));
  await ben.goes();
  await world.clock.pass(10 * MINUTE);
  // Dated a year before Cake. If the watching log read on from the newest kept date, it would miss
  // this offer, so it leaves out dates that are still ahead.
  await ann.does(give(ben.pubkey));
  await world.clock.pass(10 * MINUTE);
  await ben.enters();
  expect((await watch(ben)).toSorted()).toEqual(['Cake', 'Tea']);
});

test('a member hands out a task while one of three relays is away', async () => {
  const { clock } = world;
  const relays = new Map<string, ReturnType<typeof createRelayOnClock>>(
    [A, B].map((url) => [url, createRelayOnClock(clock)]),
  );
  // A and B answer on the world's clock. C has no entry in the map and gets a bare scripted
  // socket, which the test never lets answer.
  const openSocket = (url: string) => relays.get(url)?.openSocket(url) ?? new ScriptedSocket(url);
  const transport = new RelayPool([A, B, C], { clock, random: () => 0.5, openSocket });
  const ann = createWorker(world, 'Ann', { room: { authoritySk }, device: { transport } });
  await ann.comes();
  await clock.pass(2_000);
  expect(await ann.does(give(ann.pubkey))).toBe('offered');
  transport.close();
});
