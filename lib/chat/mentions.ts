import { readHexKey } from './message.ts';

export const MAX_MENTIONS = 32;
const EVERYONE = 'everyone';

/** Each person once, and nothing that names nobody. */
export function normaliseMentions(entries: readonly unknown[]): readonly string[] {
  const named = entries.map((entry) => (entry === EVERYONE ? entry : readHexKey(entry)));
  return [...new Set(named.filter((entry) => entry !== null))];
}
