import { expect, test } from 'vitest';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { watchSilence } from './silence.ts';

function start() {
  const clock = createFakeClock();
  const page = { hangs: false, hasBegun: true, excused: false, questions: 0, givenUp: false };
  const waiting: ((isOfUse: boolean) => void)[] = [];
  let press = (_close: boolean) => {};
  const watch = watchSilence({
    clock,
    signOfLife: async () => (page.hangs ? new Promise((resolve) => void waiting.push(resolve)) : page.hasBegun),
    excused: () => page.excused,
    ask(recovered) {
      page.questions++;
      return new Promise((resolve) => {
        press = resolve;
        void recovered.then(() => resolve(false));
      });
    },
    giveUp() {
      page.givenUp = true;
    },
  });
  const wakes = () => {
    page.hangs = false;
    for (const resolve of waiting.splice(0)) resolve(true);
  };
  return { clock, page, watch, wakes, press: (close: boolean) => press(close) };
}

test('a page that hangs is asked about after 15 seconds, and a minute after each "Wait"', async () => {
  const { clock, page, press, wakes } = start();
  await clock.pass(60_000);
  page.hangs = true;
  await clock.pass(12_000);
  expect(page.questions).toBe(0);
  await clock.pass(6000);
  expect(page.questions).toBe(1);
  await clock.pass(600_000);
  expect(page.questions).toBe(1);
  press(false);
  await clock.pass(57_000);
  expect(page.questions).toBe(1);
  await clock.pass(6000);
  expect(page.questions).toBe(2);

  // the page answers, and hangs again: that is a new silence
  wakes();
  await clock.pass(3000);
  page.hangs = true;
  await clock.pass(18_000);
  expect(page.questions).toBe(3);
  press(true);
  await clock.pass(0);
  expect(page.givenUp).toBe(true);
});

test('a page that answers but never begins is asked about as well, until it begins after all', async () => {
  const { clock, page, watch } = start();
  page.hasBegun = false;
  await clock.pass(18_000);
  expect([page.questions, await watch.answers()]).toEqual([1, true]);
  page.hasBegun = true;
  await clock.pass(3000);
  page.hasBegun = false;
  await clock.pass(18_000);
  expect([page.questions, page.givenUp]).toEqual([2, false]);
});

test('a sleeping computer and an open dialog are no silence', async () => {
  const { clock, page } = start();
  page.hangs = true;
  for (let night = 0; night < 4; night++) await clock.sleep(8 * 3_600_000);
  expect(page.questions).toBe(0);
  page.excused = true;
  await clock.pass(600_000);
  expect(page.questions).toBe(0);
});

test('a person who quits waits ten seconds for a page that hangs, and no longer once they were asked about it', async () => {
  const { clock, page, watch } = start();
  expect(await watch.answers()).toBe(true);
  page.hangs = true;
  const answers = watch.answers();
  await clock.pass(10_000);
  expect(await answers).toBe(false);
  await clock.pass(9000);
  expect([page.questions, await watch.answers()]).toEqual([1, false]);
  // a dialog of the engine keeps the page from answering
  page.excused = true;
  expect(await watch.answers()).toBe(true);
});
