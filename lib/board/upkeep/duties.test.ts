import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createLife } from '../../flow/life.ts';
import { type Duty, type DutyNeed, type DutyResult, startDuties } from './duties.ts';

function start(table: readonly (Partial<Duty> & Pick<Duty, 'name'>)[], answers: Record<string, () => DutyResult>) {
  const clock = createFakeClock();
  const life = createLife();
  const done: string[] = [];
  const missing = new Set<DutyNeed>();
  const duties = table.map(
    (duty): Duty => ({
      needs: [],
      lane: 'epoch',
      async run() {
        done.push(`${duty.name} begins`);
        await new Promise<void>((resolve) => void clock.later(resolve, 100));
        done.push(`${duty.name} ends`);
        return answers[duty.name]?.() ?? { again: 60_000 };
      },
      ...duty,
    }),
  );
  const call = startDuties(duties, { life, clock, has: (need) => !missing.has(need), show() {} });
  return { clock, life, done, missing, call };
}

test('one duty of a lane runs at a time, and each runs again when its time has come or it is called', async () => {
  const { clock, done, call, life } = start(
    [{ name: 'epoch' }, { name: 'security' }, { name: 'relays', lane: 'relays' }],
    {
      epoch: () => ({ again: 1_000 }),
    },
  );
  await clock.pass(250);
  expect(done.slice(0, 2)).toEqual(['epoch begins', 'relays begins']);
  const inLane = done.filter((each) => !each.startsWith('relays'));
  expect(inLane).toEqual(['epoch begins', 'epoch ends', 'security begins', 'security ends']);
  done.length = 0;
  await clock.pass(1_000);
  expect(done).toEqual(['epoch begins', 'epoch ends']);
  call('security');
  call('security');
  await clock.pass(250);
  // the second call may have news of which the first run did not know
  expect(done.filter((each) => each === 'security begins')).toHaveLength(2);
  await life.close();
  done.length = 0;
  await clock.pass(100_000);
  expect(done).toEqual([]);
});

test('a duty waits for what it needs, and one that fails keeps nothing else from running', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, done, missing, call } = start([{ name: 'epoch' }, { name: 'security', needs: ['signer'] }], {
    epoch: () => {
      throw new Error('not now');
    },
  });
  missing.add('signer');
  await clock.pass(1_000);
  expect(done).toEqual(['epoch begins', 'epoch ends']);
  expect(warn).toHaveBeenCalledOnce();
  missing.clear();
  call();
  await clock.pass(200);
  expect(done.slice(2)).toEqual(['security begins', 'security ends']);
  warn.mockRestore();
});
