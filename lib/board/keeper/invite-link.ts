import { parseEpochInvitationLink } from '../../session/kit.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { deliveryOf } from '../relays/deliveries.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import type { KeeperIntent } from './intent.ts';
import { currentInviteLink } from './invitation.ts';
import { readMembershipRow } from './membership-change.ts';

/** The board's link, as the keeper sees it. */
export type CurrentLink = {
  readonly epoch: number;
  readonly link: string;
  /** Why it can't be handed out: it opens nothing yet, or it is not this person's. */
  readonly problem: 'welcome-pending' | 'not-own' | null;
};

/** Null for boards that others have made, and for those that have ended. */
export const inspectInviteLink = (
  database: PlosketDatabase,
  boardId: string,
  person: string,
): Promise<CurrentLink | null> =>
  database.read(['boards', 'device', 'epochs', 'keeperRekeys', 'records', 'relays'], async (all) => {
    const rows = all.ofBoard(boardId);
    const board = await rows.get('boards');
    if (!board?.creationPhase || board.creator !== person || board.ended) return null;
    const present = (await rows.all('epochs')).at(-1);
    const records = present && (await rows.get('records', present.epoch));
    const body = records && readCurrentRecord(records, present)?.body;
    if (!body) return null;
    const { epoch } = present;
    const found = { epoch, link: currentInviteLink(body) };
    if (body.keeper !== person) return { ...found, problem: 'not-own' };
    const isReady =
      board.creationPhase === 'ready' && (await isWelcomeOut(rows, boardId, { epoch, invite: body.invite }));
    return { ...found, problem: isReady ? null : 'welcome-pending' };
  });

/** Whether two links are the same invitation. Their relays may differ: a board that moves keeps its invitation. */
export function isSameInvitation(link: string, other: string): boolean {
  try {
    const [a, b] = [link, other].map((each) => parseEpochInvitationLink(each).invitation);
    return a?.inviter === b?.inviter && String(a?.bearer) === String(b?.bearer);
  } catch {
    return false;
  }
}

/** What another device of the keeper has made is that one's to send, and each device looks daily whether relays still have it. */
async function isWelcomeOut(
  rows: BoardRows,
  boardId: string,
  { epoch, invite }: { readonly epoch: number; readonly invite: string },
): Promise<boolean> {
  const intent = (await rows.get('keeperRekeys', epoch)) as KeeperIntent | undefined;
  const opened = await readMembershipRow(rows, boardId);
  const isByIntent = intent && isSameInvitation(intent.invitation.link, invite);
  const sent = isByIntent ? intent.sent : opened?.epoch === epoch && opened.invitation ? opened.sent : null;
  if (!sent) return true;
  const { returnedBy } = deliveryOf(sent, 'welcome');
  return (await rows.all('relays')).some(
    ({ relay, counting, receiverEpochs }) => counting && receiverEpochs.includes(epoch) && returnedBy.includes(relay),
  );
}
