import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

/** Milliseconds until a room is open, searched, and read back to its beginning. */
type KeysTime = Record<'opening' | 'search' | 'back', number>;

/** By turns, a room that has changed its key so many times, and one that never has. Both hold the same number of messages. */
export async function timeManyKeys(
  keys: number,
  messages: number,
  runs: number,
): Promise<readonly { readonly many: KeysTime; readonly one: KeysTime }[]> {
  const program = await startTestShell({ pages: await buildPage('many-keys.browser.ts') });
  const run = (count: number) => program.evaluate<KeysTime>(`timeRoom(${count}, ${messages})`);
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    const times = [];
    // the first ones find code that has never run
    for (let turn = 0; turn <= runs; turn++) times.push({ many: await run(keys), one: await run(1) });
    return times.slice(1);
  } finally {
    await program.close();
  }
}
