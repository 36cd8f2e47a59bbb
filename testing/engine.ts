import { cdp } from 'vitest/browser';

/** What the engine itself does with a page, for tests in it. */
export const engine = cdp() as unknown as { send(method: string, options: object): Promise<void> };
