import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { signEvent } from '../lib/nostr/event.ts';
import { startRelay } from '../testing/relay.ts';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';
import type { Reading } from './timed-reading.ts';

export type PoolTimes = { readonly quendle: readonly Reading[]; readonly nostrTools: readonly Reading[] };

/** Reads the same stored events through this program's relay pool and through that of nostr-tools, by turns. */
export async function timePools(events: number, runs: number): Promise<PoolTimes> {
  const folder = mkdtempSync(join(tmpdir(), 'quendle-bench-'));
  const file = join(folder, 'events');
  writeFileSync(file, Array.from({ length: events }, (_, index) => `\n${JSON.stringify(note(index))}`).join(''));
  const relay = await startRelay({ file });
  const times = { quendle: [] as Reading[], nostrTools: [] as Reading[] };
  const program = await startTestShell({
    pages: await buildPage('relay-pool.browser.ts'),
    trustedCertificate: publicKeyHash(certificate().cert),
    grantLocalNetwork: true,
  });
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    // the first ones find code that has never run
    for (let run = 0; run <= runs; run++) {
      for (const name of ['quendle', 'nostrTools'] as const) {
        const question = `read(${JSON.stringify(name)}, ${JSON.stringify(relay.url)}, ${events})`;
        const reading = await program.evaluate<Reading>(question);
        if (run > 0) times[name].push(reading);
      }
    }
    return times;
  } finally {
    await program.close();
    await relay.close();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  }
}

const KEY = new Uint8Array(32).fill(1);
const BEGIN = 1_767_225_600;

const note = (index: number) =>
  signEvent({ kind: 1, created_at: BEGIN + index, tags: [['t', 'bench']], content: `Line ${index} `.repeat(30) }, KEY);
