import { isWholeNumber } from '../../check.ts';
import { toBase64url } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { readEvent } from '../../nostr/event.ts';
import type { BoardPerson } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { DeviceRows } from '../store/rows.ts';
import { type LinkNeeds, type OpenedInvitation, openInvitation, readBoardInvitation } from './read-invitation.ts';
import { JoinRefusal } from './refusal.ts';

type KeepNeeds = LinkNeeds & { readonly person: BoardPerson; readonly database: PlosketDatabase };

const rowId = (person: string, boardId: string) => `identity:pending-invitation:${person}:${boardId}`;

/** Reads a link, and keeps what it opens until the person is on the board: that may take days, and several starts of the program. */
export async function retainBoardInvitation(attempt: Attempt, link: string, needs: KeepNeeds): Promise<string> {
  const { person, database, clock } = needs;
  const opened = await readBoardInvitation(attempt, link, needs);
  const observedAt = nowSeconds(clock);
  await attempt.step(() =>
    database.write(['device'], ({ device }) => keepInvitation(device, person.pubkey, opened, observedAt)),
  );
  return opened.boardId;
}

/**
 * Keeps the link that the person opens now in place of an earlier one. That may have led to another person's board with the same id, or to
 * a key that lost against another one.
 */
export async function keepInvitation(
  device: DeviceRows,
  person: string,
  opened: OpenedInvitation,
  observedAt: number,
): Promise<void> {
  const { boardId, authority, roomId, created, current, checkpoint, link, welcome } = opened;
  const id = rowId(person, boardId);
  const known = await device.get(id);
  const isSameBoard = known?.authority === authority && known.roomId === roomId && known.created === created;
  if (known && isSameBoard && epochOf(known) > current.epoch) throw new JoinRefusal('older-link');
  await device.put({
    id,
    person,
    boardId,
    authority,
    roomId,
    created,
    current: { epoch: current.epoch, secret: toBase64url(current.secret) },
    checkpoint,
    revision: (isWholeNumber(known?.revision) ? known.revision : 0) + 1,
    phase: 'checkpoint-pending',
    link,
    welcome,
    observedAt,
  });
}

/** Null when there is none, or none that still can be read. */
export async function readPendingInvitation(
  device: DeviceRows,
  person: string,
  boardId: string,
  now: number,
): Promise<OpenedInvitation | null> {
  const row = await device.get(rowId(person, boardId));
  const welcome = readEvent(row?.welcome);
  const opened = typeof row?.link === 'string' && welcome ? openInvitation(row.link, welcome, now) : null;
  return opened?.boardId === boardId ? opened : null;
}

export const forgetInvitation = (device: DeviceRows, person: string, boardId: string): Promise<void> =>
  device.delete(rowId(person, boardId));

/** The boards onto which the person wanted to come and is not yet. */
export const listPendingInvitations = (database: PlosketDatabase, person: string): Promise<readonly string[]> =>
  database.read(['device'], async ({ device }) =>
    (await device.startingWith(rowId(person, ''))).flatMap(({ boardId }) =>
      typeof boardId === 'string' ? [boardId] : [],
    ),
  );

const epochOf = ({ current }: DeviceRow): number => (current as { readonly epoch: number }).epoch;
