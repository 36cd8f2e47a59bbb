/** The quickest first, then what networks are least likely to hold up. */
const PREFERENCES: readonly ((url: string) => boolean)[] = [
  (url) => url.endsWith('transport=udp'),
  (url) => /^turns:[^?]*:443(\?|$)/.test(url),
  (url) => url.startsWith('turns:'),
  () => true,
];

const rankOf = (url: string): number => PREFERENCES.findIndex((isMeant) => isMeant(url));

/** In the order in which a node's addresses for calls are tried. */
export const inOrder = (urls: readonly string[]): readonly string[] => urls.toSorted((a, b) => rankOf(a) - rankOf(b));
