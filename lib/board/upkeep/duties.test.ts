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

test('of one lane one duty runs at a time, and each again when its time has come or somebody calls', async () => {
  const { clock, done, call, life } = start([{ name: 'follow' }, { name: 'adopt' }, { name: 'move', lane: 'relays' }], {
    follow: () => ({ again: 1_000 }),
  });
  await clock.pass(250);
  expect(done.slice(0, 2)).toEqual(['follow begins', 'move begins']);
  const inLane = done.filter((each) => !each.startsWith('move'));
  expect(inLane).toEqual(['follow begins', 'follow ends', 'adopt begins', 'adopt ends']);
  done.length = 0;
  await clock.pass(1_000);
  expect(done).toEqual(['follow begins', 'follow ends']);
  call('adopt');
  call('adopt');
  await clock.pass(250);
  // the second call may have news of which the first run did not know
  expect(done.filter((each) => each === 'adopt begins')).toHaveLength(2);
  await life.close();
  done.length = 0;
  await clock.pass(100_000);
  expect(done).toEqual([]);
});

test('a duty waits for what it needs, and one that fails keeps nothing else from running', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { clock, done, missing, call } = start([{ name: 'switch' }, { name: 'redo', needs: ['signer'] }], {
    switch: () => {
      throw new Error('not now');
    },
  });
  missing.add('signer');
  await clock.pass(1_000);
  expect(done).toEqual(['switch begins', 'switch ends']);
  expect(warn).toHaveBeenCalledOnce();
  missing.clear();
  call();
  await clock.pass(200);
  expect(done.slice(2)).toEqual(['redo begins', 'redo ends']);
  warn.mockRestore();
});
