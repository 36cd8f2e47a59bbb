import chatArt from './chat-art.json';

/** Emoji that only this program has. They travel as shortcodes. The texts describe their pictures. */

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

/** The otters exist only as stickers. */
const OWN_COUNT = 24;

/** The characters of the stickers. */
export const OWN_EMOJI: ReadonlyMap<string, string> = new Map(
  chatArt.slice(0, OWN_COUNT).map(({ slug, keywords }) => [`:qd_${slug}:`, keywords]),
);
