import { ALLOWED_EMOJI } from './allowed-emoji.ts';
import { COMMUNITY_EMOJI, OWN_EMOJI } from './custom-emoji.ts';
import { FAMILIAR_EMOJI } from './familiar-emoji.ts';

/**
 * Whoever sends a reaction and whoever gets one ask here. Each text counts only as the tables write it: one more invisible
 * character would make a second button of the same picture, which nobody else can press.
 */
const reactions: ReadonlySet<string> = new Set([
  ...ALLOWED_EMOJI.split(' '),
  ...COMMUNITY_EMOJI.keys(),
  ...OWN_EMOJI.keys(),
  ...FAMILIAR_EMOJI.map(({ emoji }) => emoji),
]);

export const isAllowedReactionEmoji = (value: unknown): value is string =>
  typeof value === 'string' && reactions.has(value);
