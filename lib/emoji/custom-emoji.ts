import chatArt from './chat-art.json';

/** Emoji that only this program knows. They travel as shortcodes, here with the words that say what they show. */

export const COMMUNITY_EMOJI: ReadonlyMap<string, string> = new Map([
  [':hub:', 'Hub people in a ring'],
  [':hub_hello:', 'Hub waving hello'],
  [':hub_talk:', 'Hub talking'],
  [':hub_meet:', 'Hub coming together'],
  [':hub_coffee:', 'Hub having coffee'],
  [':hub_idea:', 'Hub with an idea'],
  [':hub_round:', 'Hub going round'],
  [':hub_party:', 'Hub in party colours'],
]);

/** The otters come as stickers alone. */
const OWN_COUNT = 24;

/** The stickers' characters. */
export const OWN_EMOJI: ReadonlyMap<string, string> = new Map(
  chatArt.slice(0, OWN_COUNT).map(({ slug, keywords }) => [`:qd_${slug}:`, keywords]),
);
