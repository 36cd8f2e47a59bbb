import { expect, onTestFinished } from 'vitest';

const LEVELS = ['info', 'warn', 'error'] as const;

/**
 * The test that calls this provokes a line on the console with these words, and fails when it does not come. All other lines are still
 * shown: a green run shows none.
 */
export function expectWarning(words: string): void {
  let hasCome = false;
  for (const level of LEVELS) {
    const say = console[level];
    console[level] = (...said: unknown[]) => {
      if (said.join(' ').includes(words)) hasCome = true;
      else say(...said);
    };
    onTestFinished(() => {
      console[level] = say;
    });
  }
  onTestFinished(() => expect(hasCome, `"${words}" on the console`).toBe(true));
}
