import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds in which 500 messages, 100 reactions and 100 corrections become a conversation, in the engine. */
export async function timeFolding(runs: number): Promise<readonly number[]> {
  const program = await startTestShell({ pages: await buildPage('fold.browser.ts') });
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    return await program.evaluate<readonly number[]>(`fold(${runs})`);
  } finally {
    await program.close();
  }
}
