import { ALLOWED_EMOJI } from './allowed-emoji.ts';
import { COMMUNITY_EMOJI, OWN_EMOJI } from './custom-emoji.ts';
import { FAMILIAR_EMOJI } from './familiar-emoji.ts';

/**
 * Senders and receivers of reactions both use this table. A text is valid only exactly as it stands here: with one more
 * invisible character, there would be a second button with the same picture, which other people cannot press.
 */
const reactions: ReadonlySet<string> = new Set([
  ...ALLOWED_EMOJI.split(' '),
  ...COMMUNITY_EMOJI.keys(),
  ...OWN_EMOJI.keys(),
  ...FAMILIAR_EMOJI.map(({ emoji }) => emoji),
]);

export const isAllowedReactionEmoji = (value: unknown): value is string =>
  typeof value === 'string' && reactions.has(value);
