import { ORIGIN, PUBLIC_WEB_HOST } from '../config/endpoints.ts';
import { normaliseMeetingCode } from '../words/meeting-code.ts';
import { passwordWordsIn } from '../words/password-words.ts';

/**
 * A link of this program has two forms. What stands behind its "#" is the same in both.
 *
 *   kept, and told to other programs           what people copy, scan and press       the same where no host shows the pages
 *   https://quendle.invalid/j/#…               https://chat.example.org/j/#…          quendle://join#…
 *   https://quendle.invalid/j/plosket/#…       …/j/plosket/#…, for a board            quendle://join#…
 *   https://quendle.invalid/n/weekly.html#…    …/n/weekly.html#…                      quendle://join#…
 *   https://quendle.invalid/j/?c=…             …/j/?c=…, for a meeting code           quendle://c/…
 *
 * The first form never changes, since saved rooms are found by it, and nobody dials it.
 */
const KEPT = `https://${PUBLIC_WEB_HOST}`;

const PATHS = { rooms: '/j/', boards: '/j/plosket/', meetings: '/n/weekly.html' } as const;
const ALL_PATHS: readonly string[] = Object.values(PATHS);

/** Where browsers find the pages. Null while the program knows no host for them. */
export type WebOrigin = string | null;

/** A page in a browser is there by itself, whatever it was built with. */
export function webOriginOf(pageOrigin: string, host: string | undefined): WebOrigin {
  if (pageOrigin !== ORIGIN) return pageOrigin;
  return host === undefined ? null : `https://${host}`;
}

/** The form of a link that people get. One to elsewhere stays as it is. */
export function outerLink(link: string, origin: WebOrigin): string {
  const place = placeOf(link, origin);
  if (place === null) return link;
  if (origin !== null) return origin + place;
  const { searchParams, hash } = new URL(KEPT + place);
  const code = searchParams.get('c');
  return code === null ? `quendle://join${hash}` : `quendle://c/${code}${hash}`;
}

/** The same for what the program writes into a chat by itself: there it is a web address, with a host or without. */
export const linkInChat = (link: string, origin: WebOrigin): string =>
  origin === null ? link : outerLink(link, origin);

/** Where in the pages a link of either form leads, such as "/j/#…". Null for one to elsewhere. */
export function placeOf(link: string, origin: WebOrigin): string | null {
  const url = URL.canParse(link) ? new URL(link) : null;
  if (!url || url.username || url.password) return null;
  const { protocol, pathname, search, hash } = url;
  const isProgram = protocol === 'quendle:';
  if (!isProgram && ![ORIGIN, KEPT, origin].includes(url.origin)) return null;

  if (isProgram ? url.host === 'c' : url.origin !== ORIGIN && pathname.startsWith('/c/')) {
    return search ? null : codePlace(pathname.slice(isProgram ? 1 : 3), hash);
  }
  if (!hash) return pathname === PATHS.rooms ? codePlace(url.searchParams.get('c') ?? '', '') : null;
  if (isProgram) return url.host === 'join' && ['', '/'].includes(pathname) ? pathFor(hash) + search + hash : null;
  const path = pathname === '/j' ? PATHS.rooms : pathname;
  return ALL_PATHS.includes(path) ? path + search + hash : null;
}

/** The form in which this program keeps a link. One to elsewhere stays as it is: any web address may carry a room. */
export function keptLink(link: string, origin: WebOrigin = null): string {
  const place = placeOf(link, origin);
  return place === null ? link : KEPT + place;
}

function codePlace(text: string, hash: string): string | null {
  const code = normaliseMeetingCode(text);
  const words = hash && passwordWordsIn(hash);
  if (!code || words === null) return null;
  return `${PATHS.rooms}?c=${code}${words && `#${words}`}`;
}

/** An invitation to a board needs no path of its own: the page for rooms knows it. */
function pathFor(hash: string): string {
  if (hash.startsWith('#/b/')) return PATHS.boards;
  return /^#title=.*&sig=/.test(hash) ? PATHS.meetings : PATHS.rooms;
}
