import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';

/** A board that a member has shared with all others in the chat. */
export type SharedBoard = {
  readonly boardId: string;
  readonly name: string;
  /** The link by which one joins it. */
  readonly invitation: string;
};

/** On which programs tell each other of such boards. */
export const BOARDS_CHANNEL = 'boards';

const TYPE = 'quendle.boards.v1';
const BOARD_ID = /^[\w-]{1,160}$/;
const INVITATION = /^#[\w-]{40,}$/;
export const MOST_BOARDS = 50;

/** What was said last of each. A 51st one is left out: it must not hide those that were there before. */
export function sharedBoards(messages: readonly { readonly text: string }[]): readonly SharedBoard[] {
  const boards = new Map<string, SharedBoard>();
  for (const { text } of messages) {
    const board = readShare(text);
    if (board && (boards.size < MOST_BOARDS || boards.has(board.boardId))) boards.set(board.boardId, board);
  }
  return [...boards.values()].sort((a, b) => a.name.localeCompare(b.name, 'en-GB'));
}

export const writeShare = ({ boardId, name, invitation }: SharedBoard): string =>
  JSON.stringify({ type: TYPE, op: 'share', board: { boardId, name, invitation } });

/** A member who has just come asks the others for the boards that they know. */
export const LIST_REQUEST = JSON.stringify({ type: TYPE, op: 'list' });

export function isListRequest(text: string): boolean {
  const said = parseJson(text);
  return isRecord(said) && said.type === TYPE && said.op === 'list';
}

/** Null for everything else that is said there. */
function readShare(text: string): SharedBoard | null {
  const said = parseJson(text);
  return isRecord(said) && said.type === TYPE && said.op === 'share' ? readSharedBoard(said.board) : null;
}

export function readSharedBoard(value: unknown): SharedBoard | null {
  if (!isRecord(value)) return null;
  const { boardId, name, invitation } = value;
  const isNamed = typeof boardId === 'string' && BOARD_ID.test(boardId) && typeof name === 'string';
  const link = typeof invitation === 'string' ? URL.parse(invitation) : null;
  if (!isNamed || !link || !/^https?:$/.test(link.protocol) || link.username || link.password) return null;
  if (!INVITATION.test(link.hash)) return null;
  return { boardId, name: sanitiseDisplayName(name) ?? 'Untitled board', invitation: link.href };
}
