/*
 * Takes the updater through one run of a played clock: nothing installed, the same version, an
 * older one, then a newer one. `told` collects states and logged errors alike, so it also shows
 * how often the updater spoke.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createPackageUpdater } from './package-updater.ts';

test('a copy of the package manager offers the restart into the version that is installed by then', async () => {
  const clock = createFakeClock();
  const told: unknown[] = [];
  const answers = [false, new Error('no'), true];
  let installed: string | null = null;
  const updater = createPackageUpdater({
    clock,
    currentVersion: '0.1.207',
    installedVersion: async () => installed,
    notify: (state) => told.push(state),
    log: (error) => told.push(error),
    async relaunch() {
      const answer = answers.shift();
      if (answer instanceof Error) throw answer;
      return answer === true;
    },
  });
  expect(updater.start()).toBe(true);
  expect(updater.start()).toBe(false);
  await clock.pass(60_000);
  installed = '0.1.207';
  await clock.pass(60_000);
  expect([updater.state(), await updater.install()]).toEqual([{ phase: 'idle' }, false]);

  // Being different is enough for an offer, even when the installed version is lower.
  installed = '0.1.206';
  await clock.pass(60_000);
  // The looks have ended with the first offer, so this version is not noticed.
  installed = '0.1.208';
  await clock.pass(600_000);
  const ready = { phase: 'ready', version: '0.1.206' };
  expect(told).toEqual([ready]);
  // The answers are a refusal, an error and a success in turn, and the offer stays open after
  // each.
  for (const started of [false, false, true]) expect(await updater.install()).toBe(started);
  expect(updater.state()).toEqual(ready);
});
