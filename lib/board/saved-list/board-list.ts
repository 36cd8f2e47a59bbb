import { hasExactly, hasOnly, isHexKey, isRecord, isWholeNumber } from '../../check.ts';
import { fromUtf8, utf8 } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent } from '../../nostr/event.ts';
import { type CircleMembership, parseCircleMembership } from '../../session/kit.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { isBoardId } from '../encoding/scope.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import { isEndpointList } from '../record/endpoints.ts';

/** The list by which a person who has nothing left but their signer finds their boards again. */
export type BoardList = {
  readonly v: 1;
  readonly boards: readonly SavedBoard[];
  readonly labels: readonly DeviceLabel[];
};

export type SavedBoard = {
  readonly boardId: string;
  /** When the board was made, in seconds. */
  readonly created: number;
  /** The board's key in the newest epoch that one of the person's devices has seen. */
  readonly membership: CircleMembership;
  /** The event that began this epoch. Null in the first one. */
  readonly winningRekeyId: string | null;
  readonly relays?: readonly string[];
  readonly name?: string;
  readonly removalEvidence?: { readonly winnerId: string | null; readonly removed: readonly string[] };
};

/** The name of a device for which the person chose no other. It is true on that device alone. */
export const THIS_DEVICE = 'This device';

/** The name that the person gave one of their devices. */
type DeviceLabel = {
  readonly device: string;
  readonly label: string;
  readonly credential?: NostrEvent;
};

type BoardListChanges = {
  readonly board?: SavedBoard;
  readonly label?: DeviceLabel;
  /** Another invitation, or none any more. Counts only while the board stands in the list as the caller saw it. */
  readonly invitation?: { readonly basedOn: SavedBoard; readonly value?: CircleMembership['invitation'] };
};

export const MAX_BOARD_LIST_BYTES = 1_048_576;
const BOARD_FIELDS = ['boardId', 'created', 'membership', 'winningRekeyId', 'relays', 'name', 'removalEvidence'];
const MOST_REMOVED = 16;
/** The limit in characters as people count them: an emoji is one. */
const LONGEST_NAME = 160;
const LONGEST_LABEL = 64;

export const EMPTY_BOARD_LIST: BoardList = { v: 1, boards: [], labels: [] };

export function decodeBoardList(bytes: Uint8Array): BoardList {
  if (bytes.length > MAX_BOARD_LIST_BYTES) throw tooLarge();
  return checkBoardList(readJson(bytes));
}

export const encodeBoardList = (list: BoardList): Uint8Array => writeJson(checkBoardList(list));

/** Merges two lists. The newer epoch of a board holds, and in the same epoch both lists add what they know. */
export function mergeBoardLists(a: BoardList, b: BoardList, changes: BoardListChanges = {}): BoardList {
  const { board, invitation, label } = changes;
  const boards = new Map(a.boards.map((each) => [each.boardId, each]));
  for (const each of [...b.boards, ...(board ? [board] : [])]) {
    const known = boards.get(each.boardId);
    boards.set(each.boardId, known ? mergeSavedBoards(known, each) : each);
  }
  if (invitation) {
    const { boardId } = invitation.basedOn;
    boards.set(boardId, changeInvitation(boards.get(boardId), invitation));
  }
  const labels = new Map([...b.labels, ...a.labels, ...(label ? [label] : [])].map((each) => [each.device, each]));
  const merged = checkBoardList({ v: 1, boards: [...boards.values()], labels: [...labels.values()] });
  writeJson(merged);
  return merged;
}

export function mergeSavedBoards(a: SavedBoard, b: SavedBoard): SavedBoard {
  const [known, other] = [a.membership, b.membership];
  if (a.created !== b.created || known.roomId !== other.roomId || known.authority !== other.authority) {
    throw new Error('Saved board identity conflict');
  }
  const isSameEpoch = known.current.epoch === other.current.epoch && a.winningRekeyId === b.winningRekeyId;
  if (isSameEpoch && known.current.secret !== other.current.secret) {
    throw new Error('Saved board epoch secret conflict');
  }
  const [winner, loser] = isNewerEpoch(b, a) ? [b, a] : [a, b];
  const authorityKey = known.authorityKey ?? other.authorityKey;
  const membership = {
    ...(isSameEpoch && loser.membership),
    ...winner.membership,
    ...(authorityKey && { authorityKey }),
  };
  return { ...(isSameEpoch && loser), ...winner, membership };
}

/** Whether the list takes this name. A board with another name stands there without one. */
export const isSavedName = (value: unknown): value is string => isShownText(value, LONGEST_NAME);

function checkSavedBoard(value: unknown): SavedBoard {
  if (!isRecord(value) || !hasOnly(value, BOARD_FIELDS)) throw new Error('Invalid saved board');
  const { boardId, created, winningRekeyId, relays, name, removalEvidence } = value;
  if (!isBoardId(boardId) || !isWholeNumber(created) || created < 0) throw new Error('Invalid saved board');
  const membership = parseCircleMembership(value.membership);
  const isFirstEpoch = membership?.current.epoch === 0;
  if (!membership || !(isFirstEpoch ? winningRekeyId === null : isHexKey(winningRekeyId))) {
    throw new Error('Invalid saved board membership');
  }
  if (relays !== undefined && !isEndpointList(relays, 'relay', 1)) throw new Error('Invalid saved board relays');
  if (name !== undefined && !isSavedName(name)) throw new Error('Invalid saved board name');
  const board = { boardId, created, membership, winningRekeyId: winningRekeyId as string | null };
  return {
    ...board,
    ...(relays && { relays }),
    ...(name !== undefined && { name }),
    ...(removalEvidence !== undefined && { removalEvidence: checkRemovals(removalEvidence, board.winningRekeyId) }),
  };
}

function checkDeviceLabel(value: unknown): DeviceLabel {
  if (!isRecord(value) || !hasOnly(value, ['device', 'label', 'credential'])) throw new Error('Invalid device label');
  const { device, label } = value;
  if (!isHexKey(device) || !isShownText(label, LONGEST_LABEL)) throw new Error('Invalid device label');
  if (value.credential === undefined) return { device, label };
  const credential = readEvent(value.credential);
  // the credential may have run out since: it still tells whose the device was
  const checked =
    credential && verifyPersonCredential(credential, { identity: credential.pubkey, now: credential.created_at });
  if (!credential || !checked?.ok || checked.device !== device) throw new Error('Invalid device label credential');
  return { device, label, credential };
}

/** Checks a list, and puts it into one order: every device that encodes it gets the same bytes. */
function checkBoardList(value: unknown): BoardList {
  if (!isRecord(value) || !hasExactly(value, ['v', 'boards', 'labels']) || value.v !== 1) throw invalidList();
  if (!Array.isArray(value.boards) || !Array.isArray(value.labels)) throw invalidList();
  const boards = sortEntries(value.boards.map(checkSavedBoard), ({ boardId }) => boardId);
  const labels = sortEntries(value.labels.map(checkDeviceLabel), ({ device }) => device);
  return { v: 1, boards, labels };
}

function sortEntries<Entry>(entries: readonly Entry[], idOf: (entry: Entry) => string): readonly Entry[] {
  if (new Set(entries.map(idOf)).size !== entries.length) throw new Error('Duplicate board-list entries');
  return entries.toSorted((a, b) => (idOf(a) < idOf(b) ? -1 : 1));
}

function checkRemovals(value: unknown, winningRekeyId: string | null): NonNullable<SavedBoard['removalEvidence']> {
  const { winnerId, removed } = isRecord(value) && hasExactly(value, ['winnerId', 'removed']) ? value : {};
  const isList = Array.isArray(removed) && removed.length <= MOST_REMOVED && removed.every(isHexKey);
  if (!isList || winnerId !== winningRekeyId || new Set(removed).size !== removed.length) {
    throw new Error('Invalid saved removal evidence');
  }
  return { winnerId: winningRekeyId, removed };
}

function changeInvitation(
  board: SavedBoard | undefined,
  { basedOn, value }: NonNullable<BoardListChanges['invitation']>,
): SavedBoard {
  if (!board) throw new Error('Invitation update names an unknown board');
  const standing = ({ created, winningRekeyId, membership }: SavedBoard) => {
    const { roomId, authority, current, invitation } = membership;
    return canonicalJson([created, winningRekeyId, roomId, authority, current, invitation]);
  };
  if (standing(board) !== standing(basedOn)) throw new Error('Invitation update context changed');
  const { invitation: _before, ...rest } = board.membership;
  const membership = parseCircleMembership({ ...rest, ...(value && { invitation: value }) });
  if (!membership) throw new Error('Invalid invitation update');
  return { ...board, membership };
}

/** Two devices of the keeper may have begun the same epoch at once: every device takes the one with the lower id. */
function isNewerEpoch(a: SavedBoard, b: SavedBoard): boolean {
  const [epoch, other] = [a.membership.current.epoch, b.membership.current.epoch];
  if (epoch !== other) return epoch > other;
  return a.winningRekeyId !== null && b.winningRekeyId !== null && a.winningRekeyId < b.winningRekeyId;
}

function isShownText(value: unknown, longest: number): value is string {
  if (typeof value !== 'string' || value === '' || value.length > 2 * longest || !value.isWellFormed()) return false;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  return [...value].length <= longest && !/[\0-\x1f\x7f]/.test(value);
}

/** Writes the list as text. Throws when no device would read it. */
function writeJson(list: BoardList): Uint8Array {
  const bytes = utf8(canonicalJson(list));
  if (bytes.length > MAX_BOARD_LIST_BYTES) throw tooLarge();
  return bytes;
}

function readJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(fromUtf8(bytes));
  } catch {
    throw invalidList();
  }
}

const invalidList = () => new Error('Invalid board list');
const tooLarge = () => new Error('Board list exceeds its bound');
