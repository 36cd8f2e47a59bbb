import { randomBytes } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';
import { startTwoOnBoard } from './card.ts';
import type { MessageTime } from './message.ts';
import { whenDrawn } from './when-drawn.ts';

/**
 * From the drop of a file on a card to the picture in which the other person has it there. In between, an empty page seals as many bytes,
 * sends them to the same server and fetches them.
 */
export async function timeDroppedFiles(megabytes: number, count: number): Promise<readonly MessageTime[]> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-bench-'));
  const { files, ann, ben, close } = await startTwoOnBoard();
  const page = await startTestShell({
    pages: await buildPage('dropped-file.browser.ts'),
    trustedCertificate: publicKeyHash(certificate().cert),
    grantLocalNetwork: true,
  });
  try {
    await page.main.load(`${TEST_ORIGIN}/j/`);
    const size = megabytes * 1_000_000;
    await page.evaluate(`prepare(${size}, ${JSON.stringify(files.url)})`);
    await ann.keepsFilesOn(files.url);
    await ann.adds('Add a card to To do', 'Films');
    for (const person of [ann, ben]) await person.clicks('Films');
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (let number = 0; number <= count; number++) {
      const name = `film ${number}.webm`;
      const file = join(folder, name);
      await writeFile(file, randomBytes(size));
      await ann.evaluate(
        `void (globalThis.dropped = new Promise((done) => document.addEventListener('drop', () => done(Date.now()), { capture: true, once: true })))`,
      );
      const seen = ben.evaluate<number>(whenDrawn(`document.body.textContent.includes(${JSON.stringify(name)})`));
      await ann.drops(file);
      const program = (await seen) - (await ann.evaluate<number>('globalThis.dropped'));
      const bare = await page.evaluate<number>('time()');
      if (number > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    await Promise.all([page.close(), close()]);
    await rm(folder, { recursive: true, maxRetries: 5 });
  }
}
