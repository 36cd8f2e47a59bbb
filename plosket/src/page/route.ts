/** What the address of the page names. */
export type BoardRoute =
  | { readonly is: 'list' | 'new' | 'join' }
  /** Which of its cards is open, the board's own screen reads. */
  | { readonly is: 'board'; readonly boardId: string };

const BOARD = /^#\/b\/([^/]+)(?:\/c\/[^/]+)?$/;
/** The main part of the document, to which its first link leads. */
const SKIPPED_TO = '#app';

const OTHERS: Readonly<Record<string, 'new' | 'join'>> = { '#/new': 'new', '#/join': 'join' };

export function parseBoardRoute(fragment: string): BoardRoute {
  const named = BOARD.exec(fragment)?.[1];
  if (!named) return { is: OTHERS[fragment] ?? 'list' };
  try {
    return { is: 'board', boardId: decodeURIComponent(named) };
  } catch {
    return { is: 'list' };
  }
}

/** Null for a link that invites onto a board: this one names a board that the person has, or one of its cards. */
export function boardAddressIn(link: string): string | null {
  const address = URL.parse(link)?.hash ?? '';
  return parseBoardRoute(address).is === 'board' ? address : null;
}

/**
 * The link to a board with which the person has opened the page, also one that is cut short. From then on neither the address nor the
 * history has it.
 */
export function captureInviteFragment({ location, history }: Pick<Window, 'location' | 'history'>): string | null {
  const { origin, pathname, search, hash } = location;
  if (!hash || hash.startsWith('#/') || hash === SKIPPED_TO) return null;
  history.replaceState(null, '', `${pathname}${search}#/join`);
  return `${origin}${pathname}${hash}`;
}
