import { rm } from 'node:fs/promises';
import { beforeEach } from 'vitest';
import { startedPrograms } from './started-programs.ts';

/** Ends the programs of a test's first try, and removes their profiles: the people of the second try would go on in the middle of it. */
beforeEach(async ({ task }) => {
  const earlier = startedPrograms.splice(0);
  if (!task.result?.retryCount) return;
  await Promise.all(earlier.map(({ kill }) => kill()));
  for (const { newProfile } of earlier) {
    if (newProfile) await rm(newProfile, { recursive: true, force: true, maxRetries: 5 });
  }
});
