/*
 * Checks the order in which the call relay stops, the update installs and the relay comes back.
 * `createProgram` puts fakes around `createInstallUpdate` that write each step into `log`, and
 * `world` holds the conditions that a test may change at any time, even in the middle of a stop.
 */
import { expect, test } from 'vitest';
import { createInstallUpdate } from './install-update.ts';

/** A call relay that may hang, and the rest of the program as the test sets it. `pauses` are the waits to end by hand. */
function createProgram() {
  const world = { call: false, awake: true, trusted: true, hangs: false, ready: true, blocked: false };
  const log: string[] = [];
  const pauses: (() => void)[] = [];
  let whileStopping = () => {};
  const { fromPage, fromHangingPage } = createInstallUpdate({
    call: {
      // A getter, so that a call which begins while the relay stops is seen by the second check.
      get active() {
        return world.call;
      },
    },
    hosting: {
      state: () => ({ blocked: world.blocked }) as never,
      async stop() {
        log.push('stop');
        // Blocked even when the relay hangs, since a failed stop also keeps it from running until
        // a `resume` succeeds.
        world.blocked = true;
        // Runs after the first check and before `mayGo` is asked, which is the gap the tests aim
        // at.
        whileStopping();
        return !world.hangs;
      },
      async resume() {
        log.push('resume');
        world.blocked = world.hangs;
        return !world.hangs;
      },
    },
    updates: {
      async install() {
        log.push('install');
        return world.ready;
      },
    },
    hostingFailed: async () => void log.push('relay still runs'),
    stillRunning: () => world.awake,
    pause: () => new Promise<void>((resolve) => pauses.push(resolve)),
  });
  return {
    world,
    log,
    pauses,
    install: () => fromPage(() => world.trusted),
    fromHangingPage,
    during(change: () => void) {
      whileStopping = change;
    },
  };
}

/**
 * `fromPage` does not wait for the relay to come back. A timer runs after the pending promise
 * steps, so the relay has then got as far as it can.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('the relay stops before the restart, and stays off for it', async () => {
  const { install, log, world } = createProgram();
  expect(await install()).toBe(true);
  await settled();
  expect(log).toEqual(['stop', 'install']);
  expect(world.blocked).toBe(true);
});

test('no update is installed during a call, and the call relay goes on', async () => {
  const { install, log, world } = createProgram();
  world.call = true;
  expect(await install()).toBe(false);
  expect(log).toEqual([]);
});

test('a page that hangs on a call is left for the update, also while its window waits for an answer to a question', async () => {
  const { fromHangingPage, log, world } = createProgram();
  // Neither condition is asked on this way, so both may speak against the restart.
  Object.assign(world, { call: true, awake: false });
  expect(await fromHangingPage()).toBe(true);
  expect(log).toEqual(['stop', 'install']);
});

test('the relay comes back when there is no restart, unless the program holds it off anyway', async () => {
  const cases = [
    [{ ready: false }, ['stop', 'install', 'resume']],
    [{ call: true }, ['stop', 'resume']],
    [{ trusted: false }, ['stop', 'resume']],
    [{ awake: false }, ['stop']],
  ] as const;
  for (const [change, expected] of cases) {
    const { install, during, log, world } = createProgram();
    during(() => Object.assign(world, change));
    expect(await install()).toBe(false);
    await settled();
    expect(log).toEqual(expected);
  }
});

test('a relay that hung can run again as soon as it has exited', async () => {
  const { install, log, pauses, world } = createProgram();
  world.hangs = true;
  expect(await install()).toBe(false);
  await settled();
  // `splice(0)` also empties the log, so the last check sees just the later steps.
  expect(log.splice(0)).toEqual(['stop', 'relay still runs', 'resume']);
  // Ends the first wait. The relay still hangs, so one more `resume` fails and a second wait
  // begins.
  pauses.shift()?.();
  await settled();
  expect(world.blocked).toBe(true);
  world.hangs = false;
  pauses.shift()?.();
  await settled();
  expect(log).toEqual(['resume', 'resume']);
  expect([world.blocked, pauses.length]).toEqual([false, 0]);
});
