import { expect, test } from 'vitest';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { ProjectsSnapshot } from '../directory/project-directory.ts';
import { whenReady } from './when-ready.ts';

test('a change waits for what relays still tell, but for no signer that is away, and for none longer than a person would', async () => {
  const clock = createFakeClock();
  const changed = createListeners('test');
  let now: ProjectsSnapshot = { projects: [], isReady: false, pendingSends: 0, error: null };
  const made: string[] = [];
  const make = (name: string) =>
    whenReady({ snapshot: () => now, onChange: changed.add }, clock, async () => void made.push(name));
  const become = async (next: Partial<ProjectsSnapshot>) => {
    now = { ...now, ...next };
    changed.tell();
    await clock.pass(0);
  };
  void make('first');
  await become({ pendingSends: 1 });
  expect(made).toEqual([]);
  await become({ isReady: true });
  expect(made).toEqual(['first']);
  await become({ isReady: false, error: 'Your signer is away.' });
  await make('second');
  await become({ error: null });
  void make('third');
  await clock.pass(10_000);
  expect([made, changed.size]).toEqual([['first', 'second', 'third'], 0]);
});
