import type { BoardTurn } from '../ports.ts';
import type { InboxRow, InboxShare } from '../store/received-rows.ts';

/** Most that one person may have waiting, so that others find room. */
const MOST_EVENTS = 512;
const MOST_BYTES = 2 ** 23;

/** What each person has waiting is counted as it changes: reading all rows for each arriving edit would take long. */
export const hasRoom = ({ counters }: BoardTurn, participant: string, byteLength: number): boolean => {
  const { events, bytes } = shareOf(counters.inboxShares, participant);
  return events < MOST_EVENTS && bytes + byteLength <= MOST_BYTES;
};

/** Relays hold edits of this device that it does not know. Under the same clocks it would now send others, and divide the board for good. */
export async function hasLostEdits({ rows }: BoardTurn): Promise<boolean> {
  const waiting = (await rows.count('inbox')) > 0 ? await rows.all('inbox') : [];
  return waiting.some(({ reason, retiredOwn }) => reason === 'own-catch-up' && !retiredOwn);
}

/** `before` is what lay there already. */
export async function putInbox(turn: BoardTurn, row: InboxRow, before: InboxRow | undefined): Promise<void> {
  await turn.rows.put('inbox', row);
  if (!before) count(turn, row, 1);
}

export async function deleteInbox(turn: BoardTurn, row: InboxRow): Promise<void> {
  await turn.rows.delete('inbox', row.eventId);
  count(turn, row, -1);
}

/** Counts the shares anew, for a caller that has read all rows anyway. */
export function recountInbox(turn: BoardTurn, rows: readonly InboxRow[]): void {
  const shares = new Map<string, { participant: string; events: number; bytes: number }>();
  for (const { participant, byteLength } of rows) {
    const { events, bytes } = shares.get(participant) ?? { events: 0, bytes: 0 };
    shares.set(participant, { participant, events: events + 1, bytes: bytes + byteLength });
  }
  const known = turn.counters.inboxShares ?? [];
  const isRight = known.length === shares.size && known.every((share) => isSame(share, shares.get(share.participant)));
  if (!isRight) turn.save({ inboxShares: [...shares.values()] });
}

const isSame = (a: InboxShare, b: InboxShare | undefined) => a.events === b?.events && a.bytes === b.bytes;

function count(turn: BoardTurn, { participant, byteLength }: InboxRow, step: 1 | -1): void {
  const shares = turn.counters.inboxShares ?? [];
  const { events, bytes } = shareOf(shares, participant);
  const others = shares.filter((share) => share.participant !== participant);
  const own = { participant, events: events + step, bytes: bytes + step * byteLength };
  turn.save({ inboxShares: own.events > 0 ? [...others, own] : others });
}

const shareOf = (shares: BoardTurn['counters']['inboxShares'] = [], participant: string) =>
  shares.find((share) => share.participant === participant) ?? { events: 0, bytes: 0 };
