import { startTestShell } from '../testing/test-shell.ts';
import { pageScript } from './page-script.ts';

/** Milliseconds in which 500 messages, 100 reactions and 100 corrections become a conversation, in the engine. */
export async function timeFolding(runs: number): Promise<readonly number[]> {
  const script = await pageScript('fold.browser.ts');
  const program = await startTestShell();
  try {
    await program.evaluate(script);
    return await program.evaluate<readonly number[]>(`fold(${runs})`);
  } finally {
    await program.close();
  }
}
