import { describe, expect, test } from 'vitest';
import { nowSeconds } from '../../flow/clock.ts';
import type { BoardSession } from '../ports.ts';
import { OwnClockRepairError } from '../receive/feed-types.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { createOther } from '../receive/receive-fixture.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { A, addColumn, B, C, createSending } from './send-fixture.ts';

test('an edit leaves a moment after it was made, together with those that come meanwhile', async () => {
  const { clock, open, start, relay, until, isAllSent, columnsOn, statuses } = await createSending();
  const session = await open();
  start(session);
  await until(() => statuses.at(-1)?.state === 'idle');
  await addColumn(session, 'one');
  await clock.pass(200);
  await addColumn(session, 'two');
  expect(relay().offered).toEqual([]);
  await until(isAllSent, 2_000);
  expect(relay().offered).toHaveLength(1);
  expect(columnsOn(A)).toEqual(['one', 'two']);
});

test('an edit of another member starts a pass after a minute, and not at once', async () => {
  const { clock, open, start, until, statuses } = await createSending();
  const session = await open();
  start(session);
  await until(() => statuses.at(-1)?.state === 'idle');
  await clock.pass(5_000);
  const before = statuses.length;
  const ben = await createOther(5);
  const received = await receiveUpdateEvent({ session, clock }, ben.write('name', 'Tea'), { epoch: 0, relay: A });
  expect(received.status).toBe('applied');
  await clock.pass(50_000);
  expect(statuses).toHaveLength(before);
  await until(() => statuses.length > before);
});

const START_MS = NOW * 1000;

/** Ends the device after so many steps: those on its disk, and those between it and the relay. */
function dieAfter(steps: number, session: BoardSession) {
  let left = steps;
  const dead = new Promise<never>(() => {});
  const live = async <T>(step: () => Promise<T>): Promise<T> => {
    if (left <= 0) return dead;
    const result = await step();
    left -= 1;
    return left <= 0 ? dead : result;
  };
  const turn: BoardSession['turn'] = (stores, step) => live(() => session.turn(stores, step));
  const dying: BoardSession = Object.assign(Object.create(session), { turn });
  return { dying, live, isDead: () => left <= 0 };
}

test.each([
  ['at once', 0],
  ['after a long weekend', 4 * 24 * 60 * 60],
])('wherever the device ends between a press and the last answer, the edit goes out once: %s', async (_when, away) => {
  for (let steps = 1; ; steps++) {
    const { open, start, relay, until, isAllSent, columnsOn, lines, clock } = await createSending();
    const first = await open();
    await addColumn(first, 'one');
    const { dying, live, isDead } = dieAfter(steps, first);
    const publish: typeof lines.publish = (...sent) => live(() => lines.publish(...sent));
    const sender = start(dying, { relays: { ...lines, publish } });
    await until(async () => isDead() || (await isAllSent()));
    const isOver = !isDead();
    sender.close();
    await first.close();
    const before = relay().held.size;

    await clock.sleep(away * 1000);
    const since = nowSeconds(clock);
    start(await open());
    await until(isAllSent);
    const events = [...relay().held.values()];
    expect(events, `after ${steps} steps`).toHaveLength(1);
    expect(columnsOn()).toEqual(['one']);
    // no device would look for an event that comes with the date of last week
    if (before === 0) expect(events[0]?.created_at).toBeGreaterThanOrEqual(since - 600);
    if (isOver) {
      expect(steps).toBeGreaterThan(8);
      return;
    }
  }
});

describe('one relay of three', () => {
  const relays = [A, B, C];

  test('that goes silent holds nobody up for long, and gets what it missed when it is back', async () => {
    const { clock, open, start, relay, until, isAllSent, columnsOn, statuses } = await createSending(relays);
    const session = await open();
    start(session);
    await until(() => statuses.at(-1)?.state === 'idle');
    relay(B).isHeard = false;
    await addColumn(session, 'one');
    const since = clock.steadyMs();
    await until(isAllSent, 130_000, 250);
    expect(clock.steadyMs() - since).toBeGreaterThan(115_000);
    for (const name of ['two', 'three']) {
      await addColumn(session, name);
      await until(isAllSent, 5_000);
    }
    expect(columnsOn(C)).toEqual(['one', 'three', 'two']);

    await clock.pass(3_600_000);
    relay(B).isHeard = true;
    const backAt = nowSeconds(clock);
    await until(() => columnsOn(B).length === 3, 80_000, 500);
    for (const event of relay(B).held.values()) expect(event.created_at).toBeGreaterThanOrEqual(backAt);
    expect([relay(A), relay(B)].map(({ offered }) => offered.length)).toEqual([3, 1]);
  });

  test('that hangs keeps no later edit from the others', async () => {
    const { open, start, relay, until, columnsOn, statuses } = await createSending(relays);
    const session = await open();
    start(session);
    await until(() => statuses.at(-1)?.state === 'idle');
    relay(A).answer = () => 'hangs';
    for (const [index, name] of ['one', 'three', 'two'].entries()) {
      await addColumn(session, name);
      await until(() => [B, C].every((each) => columnsOn(each).length === index + 1), 4_000);
    }
  });

  test('that refuses the board is offered each edit once, and no longer counts', async () => {
    const { clock, open, start, relay, until, isAllSent, rows } = await createSending(relays);
    const session = await open();
    relay(C).answer = () => 'refused';
    await addColumn(session, 'one');
    start(session);
    await until(isAllSent, 8_000);
    await clock.pass(60_000);
    expect(relay(C).offered).toHaveLength(1);
    expect(await rows((all) => all.get('relays', C))).toMatchObject({
      counting: false,
      reason: 'refused: blocked: not here',
    });
  });

  test('that says yes and keeps nothing gets an edit three times more, and then no longer counts', async () => {
    const { clock, open, start, relay, until, isAllSent, rows } = await createSending(relays);
    const session = await open();
    relay(C).answer = () => 'swallows';
    await addColumn(session, 'one');
    start(session);
    const since = clock.steadyMs();
    await until(isAllSent, 2_400_000, 2_000);
    expect(clock.steadyMs() - since).toBeGreaterThan(1_800_000);
    expect(new Set(relay(C).offered.map(({ id }) => id)).size).toBe(4);
    expect(await rows((all) => all.get('relays', C))).toMatchObject({ counting: false, reason: 'three-resigns' });
  });
});

test('an edit of many events arrives whole, a few of them at a time', async () => {
  const { clock, open, start, relay, until, isAllSent } = await createSending();
  const session = await open();
  await addColumn(session, 'x'.repeat(400_000));
  start(session);
  await until(isAllSent, 40_000, 250);
  expect(relay().held.size).toBe(18);
  expect(relay().offered).toHaveLength(18);
  expect(clock.engineMs() - START_MS).toBeGreaterThan(24_000);
});

test('edits wait as long as the only relay refuses them, and the person hears why', async () => {
  const { open, start, relay, until, isAllSent, statuses, columnsOn } = await createSending();
  const session = await open();
  relay().answer = () => 'refused';
  await addColumn(session, 'one');
  const sender = start(session);
  await until(() => statuses.at(-1)?.state === 'held');
  expect(statuses.at(-1)).toMatchObject({ hold: { why: 'refused', said: 'blocked: not here' } });
  expect(await isAllSent()).toBe(false);
  sender.close();
  relay().answer = () => 'returned';
  start(session);
  await until(isAllSent, 100_000, 500);
  expect(columnsOn()).toEqual(['one']);
});

describe('a clock that is wrong for a while', () => {
  test('and ahead: what was sent meanwhile is sent once more under its right date', async () => {
    const { clock, open, start, relay, until, isAllSent, columnsOn } = await createSending();
    const session = await open();
    start(session);
    await addColumn(session, 'before');
    await until(isAllSent);
    const AHEAD_MS = 20 * 24 * 60 * 60 * 1000;
    clock.setBack(-AHEAD_MS);
    await addColumn(session, 'ahead');
    await until(isAllSent);
    clock.setBack(AHEAD_MS);
    await addColumn(session, 'after');
    await until(() => relay().held.size === 3);
    await until(isAllSent);
    const now = nowSeconds(clock);
    for (const [id, event] of relay().held) if (event.created_at > now + 300) relay().held.delete(id);
    expect(columnsOn()).toEqual(['after', 'ahead', 'before']);
    expect(relay().offered).toHaveLength(3);
  });

  test('and ahead before an edit has arrived: that is sent once more as well', async () => {
    const { clock, open, start, relay, until, isAllSent, columnsOn } = await createSending();
    const session = await open();
    relay().answer = () => 'swallows';
    start(session);
    await addColumn(session, 'one');
    await until(() => relay().offered.length > 0);
    const AHEAD_MS = 20 * 24 * 60 * 60 * 1000;
    clock.setBack(-AHEAD_MS);
    relay().answer = () => 'returned';
    await until(isAllSent);
    clock.setBack(AHEAD_MS);
    await addColumn(session, 'two');
    await until(() => relay().held.size === 2);
    await until(isAllSent);
    const now = nowSeconds(clock);
    for (const [id, event] of relay().held) if (event.created_at > now + 300) relay().held.delete(id);
    expect(columnsOn()).toEqual(['one', 'two']);
  });

  test('and ahead when a relay comes back: it gets what it missed once more', async () => {
    const { clock, open, start, relay, until, isAllSent, columnsOn } = await createSending([A, B]);
    const session = await open();
    start(session);
    relay(B).isHeard = false;
    await addColumn(session, 'one');
    await until(isAllSent, 200_000, 500);
    const AHEAD_MS = 20 * 24 * 60 * 60 * 1000;
    clock.setBack(-AHEAD_MS);
    relay(B).isHeard = true;
    await until(() => relay(B).held.size === 1, 120_000, 500);
    clock.setBack(AHEAD_MS);
    await addColumn(session, 'two');
    await until(() => relay(B).held.size > 1);
    await until(isAllSent);
    const now = nowSeconds(clock);
    for (const [id, event] of relay(B).held) if (event.created_at > now + 300) relay(B).held.delete(id);
    expect(columnsOn(B)).toEqual(['one', 'two']);
  });

  test.each([
    ['fast, and the relay says that it is the date', -7_200_000, 'refuses the date', 'clock'],
    ['slow, and the relay does not say why', 7_200_000, 'refused', 'refused'],
  ] as const)('and %s: what waits goes out by itself once the clock has been set', async (_how, byMs, refusal, why) => {
    const { clock, open, start, relay, until, isAllSent, columnsOn, statuses } = await createSending();
    const session = await open();
    relay().answer = ({ created_at }) =>
      Math.abs(created_at * 1000 - clock.engineMs()) > 900_000 ? refusal : 'returned';
    start(session);
    await until(() => statuses.at(-1)?.state === 'idle');
    clock.setBack(byMs);
    await addColumn(session, 'one');
    await until(() => statuses.at(-1)?.state === 'held');
    expect(statuses.at(-1)).toMatchObject({ hold: { why } });
    // long enough for several signings
    await clock.pass(2_700_000);
    expect(await isAllSent()).toBe(false);
    clock.setBack(-byMs);
    await until(isAllSent, 70_000, 500);
    expect(columnsOn()).toEqual(['one']);
  });

  test('and differs from everybody’s: nothing leaves until it is right, whatever one other says', async () => {
    const { clock, open, start, until, isAllSent, samples, statuses } = await createSending();
    const session = await open();
    const offset = (source: string, offsetSeconds: number) => ({ source, offsetSeconds });
    samples.push(offset('ben', -7_200), offset('carl', 3));
    await addColumn(session, 'one');
    start(session);
    await until(isAllSent);
    samples.splice(0, 2, offset('ben', 7_200), offset('carl', 7_190));
    await addColumn(session, 'two');
    await until(() => statuses.at(-1)?.state === 'held');
    expect(statuses.at(-1)).toMatchObject({ hold: { why: 'clock', reason: 'Sender clock is held: sample-skew' } });
    clock.setBack(-7_200_000);
    samples.length = 0;
    await until(isAllSent);
  });
});

test('failures wait longer each time, and a lost tail of this device is looked for', async () => {
  const { clock, open, start, until, statuses } = await createSending();
  const session = await open();
  const tries: number[] = [];
  start(session, {
    epochs: {
      isCaughtUp: () => true,
      hold: async () => null,
      async catchUp() {
        tries.push(clock.steadyMs());
        throw tries.length < 6 ? new Error('nobody answers') : new OwnClockRepairError();
      },
    },
  });
  await until(() => tries.length === 6, 200_000, 500);
  const waits = tries.slice(1).map((at, index) => Math.round((at - (tries[index] ?? 0)) / 5_000) * 5);
  expect(waits).toEqual([5, 10, 20, 40, 60]);
  await until(() => statuses.at(-1)?.state === 'held');
  expect(statuses.at(-1)).toEqual({ state: 'held', hold: { why: 'other', reason: 'not here' } });
});
