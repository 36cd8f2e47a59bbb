/** The letters that a tile or a list draws of a text. Members can write words that keep the engine busy for seconds. */
const MOST_DRAWN = 1000;

/** The beginning of a text, for all places but the one where a member reads and changes it whole. */
export const startOf = (text: string, most = MOST_DRAWN): string =>
  // the last letter may be one half of an emoji
  text.length > most ? `${text.slice(0, most).replace(/[\ud800-\udbff]$/, '')}…` : text;
