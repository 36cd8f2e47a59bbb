/** What the address of the page names. */
export type BoardRoute =
  | { readonly is: 'list' | 'new' | 'join' }
  /** Which of its cards is open, the board's own screen reads. */
  | { readonly is: 'board'; readonly boardId: string };

const BOARD = /^#\/b\/([^/]+)(?:\/c\/[^/]+)?$/;
/** An invitation names its board by keys: it is longer than any other fragment, and has none of their slashes. */
const INVITATION = /^#[\w-]{40,}$/;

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

export const isInviteFragment = (fragment: string): boolean => INVITATION.test(fragment);
