import type { BoardDocument, FieldChange } from '../document/board-document.ts';
import { addActivity, addComment } from '../document/card-details.ts';
import { getRecord, moveRecord, updateRecordFields } from '../document/cards.ts';
import { listColumns } from '../document/columns.ts';
import { WriterFenceError } from '../session/errors.ts';
import { readFacts } from '../session/load-document.ts';
import type { BoardRows } from '../store/rows.ts';
import type { CardSnapshot } from '../view.ts';
import { type ApplicationBinding, checkApplicationBinding, type ResultSource } from './binding.ts';
import { assertOfSession, assertPersonsBoard, type BoardAtWork, isLiveColumn, liveCard } from './board-at-work.ts';
import { demand, recordHash } from './checks.ts';
import type { CardDisclosure } from './disclosure.ts';
import type { ProposalChange } from './proposal.ts';

/** What a person has let an agent change, once. */
export type AgentApplicationReceipt = {
  readonly id: string;
  readonly requestHash: string;
  readonly source: ResultSource;
  readonly cardId: string;
  /** Milliseconds. */
  readonly savedAt: number;
  /** The number of the edit. Null when the card already had the approved content. */
  readonly docSeq: number | null;
};

export const MOST_RECEIPTS = 10_000;
/** An approval that lies further ahead is from a clock that was wrong. */
const LONGEST_APPROVAL_MS = 300_000;

export const applicationsOf = ({ person, boardId }: Pick<CardDisclosure, 'person' | 'boardId'>): string =>
  `agent:application:${person}:${boardId}:`;

/** Writes what was approved on the card, together with its receipt. Asked again for the same, it gives that and changes nothing. */
export async function applyReviewedAgentResult(
  { session, clock }: BoardAtWork,
  approved: ApplicationBinding,
  stillValid: () => boolean,
): Promise<AgentApplicationReceipt> {
  const binding = checkApplicationBinding(approved);
  assertOfSession(session, binding);
  const { person, cardId, source, change, requestId } = binding;
  const id = applicationsOf(binding) + requestId;
  const requestHash = recordHash(binding);

  function assertApproved(): void {
    const left = binding.approvedUntil - clock.nowMs();
    const isInTime = left > 0 && left <= LONGEST_APPROVAL_MS;
    demand(isInTime, 'Review approval expired. Review the current result again.');
    demand(stillValid(), 'Assignment or sign-in changed. Review the current result again.');
  }

  const before = await session.turn(['boards', 'device'], async ({ rows, counters }) => {
    demand(!counters.closeRequested, 'This board is closing');
    if ((await readFacts(rows)).person !== person) throw new WriterFenceError();
    return readReceipt(rows, id);
  });
  if (before) {
    demand(before.requestHash === requestHash, 'Approved request ID was reused for different changes');
    return before;
  }

  let refusal: unknown = null;
  let changes: ProposalChange = {};
  let receipt: AgentApplicationReceipt | null = null;

  /** A refusal is no edit that failed: the board would say so until the next one. */
  function apply(board: BoardDocument): undefined {
    try {
      assertApproved();
      changes = whatDiffers(asReviewed(board, binding), change);
    } catch (error) {
      refusal = error;
    }
    if (hasAny(changes)) writeChange(board, binding, changes);
  }

  async function writeReceipt(rows: BoardRows): Promise<void> {
    if (refusal) return;
    await assertPersonsBoard(rows, binding);
    demand(!(await readReceipt(rows, id)), 'Approved request raced another application');
    const { length } = await rows.device.startingWith(applicationsOf(binding));
    const hasRoom = length < MOST_RECEIPTS;
    demand(hasRoom, 'This board has reached its retained agent-review limit. Existing receipts remain available.');
    assertApproved();
    const docSeq = hasAny(changes) ? ((await rows.get('counters'))?.nextDocSeq ?? null) : null;
    receipt = { id, requestHash, source, cardId, savedAt: clock.nowMs(), docSeq };
    await rows.device.put(receipt);
  }

  await session.commit(apply, { stores: ['boards', 'device'], write: writeReceipt });
  if (refusal) throw refusal;
  return receipt as unknown as AgentApplicationReceipt;
}

const readReceipt = async ({ device }: BoardRows, id: string) =>
  (await device.get(id)) as AgentApplicationReceipt | undefined;

function asReviewed(board: BoardDocument, { cardId, expected, change }: ApplicationBinding): CardSnapshot {
  const columns = listColumns(board);
  const record = getRecord(board, cardId);
  const card = record && liveCard({ records: [record], columns }, cardId);
  demand(card !== null, 'The reviewed card is no longer live');
  const fields = ['title', 'description', 'dueDate', 'status'] as const;
  const isSame = fields.every((field) => card[field] === expected[field]);
  demand(isSame, 'The card changed. Review the proposed changes again.');
  const { status } = change;
  const isThere = status === undefined || isLiveColumn(columns, status);
  demand(isThere, 'The proposed column is no longer available');
  return card;
}

const hasAny = (changes: object): boolean => Object.keys(changes).length > 0;

const whatDiffers = (card: CardSnapshot, change: ProposalChange): ProposalChange =>
  Object.fromEntries(
    Object.entries(change).filter(([field, value]) => field === 'comment' || card[field as 'title'] !== value),
  );

/** Writes the approved changes as one edit, which can be undone as a whole. */
function writeChange(board: BoardDocument, { person, cardId, source }: ApplicationBinding, changes: ProposalChange) {
  const { status, comment, ...patch } = changes;
  const undoable: FieldChange[] = [];
  const step = (run: () => void) => {
    run();
    undoable.push(...board.lastChange);
  };
  board.doc.transact(() => {
    if (hasAny(patch)) step(() => updateRecordFields(board, cardId, patch));
    if (status !== undefined) step(() => moveRecord(board, cardId, status, { before: null, after: null }));
    if (comment !== undefined) step(() => addComment(board, cardId, person, comment));
    const result = source.result.slice(0, 12);
    addActivity(board, cardId, person, `applied agent result ${result} after review`);
  });
  board.lastChange = undoable;
}
