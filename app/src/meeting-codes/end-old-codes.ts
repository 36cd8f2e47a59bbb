import type { Page } from '../open/page.ts';
import { codeServiceOf } from './http-service.ts';

/** Rooms change in groups. */
const TOGETHER_MS = 2000;

/**
 * Gives what is to be called whenever a room may have ended, gone or got another link: its code must then lead nowhere. Where
 * nobody keeps codes, nothing is loaded for that.
 */
export function createCodeEnding(page: Page): () => void {
  let isWaiting = false;

  async function endOld(): Promise<void> {
    isWaiting = false;
    const { createMeetingCodes } = await import('./kept-codes.ts');
    await createMeetingCodes({ ...page, service: codeServiceOf(page) }).endOld();
  }

  return () => {
    if (page.codeService === undefined || isWaiting) return;
    isWaiting = true;
    const run = () => void endOld().catch((error) => console.warn('Old meeting codes could not be ended:', error));
    page.clock.later(run, TOGETHER_MS);
  };
}
