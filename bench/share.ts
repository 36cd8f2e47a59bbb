import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

export type SharePace = { readonly sent: number; readonly captured: number };

const HIDDEN = { width: 1600, height: 1000, boxes: 1, marks: 100 };
const LARGE = { width: 3840, height: 2160, boxes: 0, marks: 0 };

/** Frames of a shared screen in a second: those that go out, beside those that are captured. */
export async function timeShares(rounds: number, seconds: number) {
  const shell = await startTestShell({ pages: await buildPage('share.browser.ts') });
  try {
    await shell.main.load(`${TEST_ORIGIN}/j/`);
    const pace = async (screen: typeof HIDDEN) => {
      const { sent, captured } = await shell.evaluate<SharePace>(`share(${JSON.stringify(screen)}, ${seconds})`);
      return { sent: sent / seconds, captured: captured / seconds };
    };
    const paces: { readonly hidden: SharePace; readonly large: SharePace }[] = [];
    for (let round = 0; round < rounds; round++) paces.push({ hidden: await pace(HIDDEN), large: await pace(LARGE) });
    return paces;
  } finally {
    await shell.close();
  }
}
