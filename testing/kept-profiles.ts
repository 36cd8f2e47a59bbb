import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach } from 'vitest';
import { startPerson } from './person.ts';
import { startPublicRelay } from './relay.ts';
import type { RelayAuth } from './relay-client.ts';

/** For all tests of a file: a relay, and people who find again what they had there when they start under the same name. */
export async function keepProfiles({
  files,
  auth = false,
}: {
  readonly files?: string;
  readonly auth?: RelayAuth;
} = {}) {
  const [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-profiles-')), startPublicRelay({ auth })]);
  afterAll(async () => {
    await relay.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  let before = new Set<string>();
  beforeEach(({ task }) => {
    // with the second try, as the profiles do
    if (task.result?.retryCount) relay.lose(({ id }) => !before.has(id));
    before = new Set([...relay.events.values()].map(({ id }) => id));
  });
  return {
    relay,
    /** Whether the person has been there before. */
    has: (name: string) => existsSync(join(folder, name)),
    start: (name: string, link?: string) =>
      startPerson({ relay: relay.url, profile: join(folder, name), link, ...(files && { files }) }),
  };
}
