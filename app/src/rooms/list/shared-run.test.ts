import { expect, test, vi } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createSharedRun } from './shared-run.ts';

test('many changes lead to one run, and none follows once the life has begun to end', async () => {
  const clock = createFakeClock();
  const life = createLife();
  const work = vi.fn();
  const run = createSharedRun(life, clock, 100, work);
  run.soon();
  await clock.pass(60);
  run.soon();
  await clock.pass(40);
  expect(work).toHaveBeenCalledTimes(1);

  run.soon();
  run.now();
  await clock.pass(200);
  expect(work).toHaveBeenCalledTimes(2);

  run.soon();
  life.onClose(() => clock.pass(200));
  await life.close();
  run.soon();
  await clock.pass(200);
  expect(work).toHaveBeenCalledTimes(2);
});
