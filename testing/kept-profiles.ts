import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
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
  return {
    relay,
    start: (name: string, link?: string) =>
      startPerson({ relay: relay.url, profile: join(folder, name), link, ...(files && { files }) }),
  };
}
