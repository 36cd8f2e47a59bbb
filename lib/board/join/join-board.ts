import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveEpoch, parseEpochInvitationLink } from '../../session/kit.ts';
import { authoriseDevice, readPersonCredential } from '../keys/authorise-device.ts';
import { markInvitationJoined } from '../link/joined.ts';
import { forgetInvitation, keepInvitation, readPendingInvitation } from '../link/pending.ts';
import type { OpenedInvitation } from '../link/read-invitation.ts';
import { JoinRefusal, type JoinRefusalReason, joinRefusalReason } from '../link/refusal.ts';
import type { AlsoWritten } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { deleteBoardRows } from '../store/remove-board.ts';
import type { BoardRow } from '../store/row-types.ts';
import { STORE_NAMES } from '../store/schema.ts';
import { type EnterNeeds, enterBoard, type OpenBoardNow } from './enter-board.ts';
import { whyOvertaken } from './later-keys.ts';
import { readBoardNow } from './read-board-now.ts';

export type JoinNeeds = EnterNeeds & {
  /** The person gives up the copy of the board that ended for them here. */
  readonly mayReplaceEnded?: boolean;
};

export type JoinOutcome =
  | { readonly status: 'joined' }
  /** The keeper's device has to bring it to the relays. The invitation is kept, so this can be asked again at any time. */
  | { readonly status: 'waiting'; readonly reason: 'record' | 'snapshot' };

const MOST_MEMBERS = 32;
/** A link that was refused for one of these never opens the board again. */
const LASTING: ReadonlySet<JoinRefusalReason> = new Set(['closed', 'contested', 'link-not-current', 'removed-since']);

const OF_ANOTHER = 'Another account has this board on this device already.';
const ANOTHER_BOARD = 'Another board on this device has the same number. Remove that one first.';

/** Goes onto the board for which the person's invitation is kept here. Throws a `JoinRefusal` when it lets nobody in any more. */
export function joinBoard(attempt: Attempt, boardId: string, needs: JoinNeeds): Promise<JoinOutcome> {
  const { person, database, lock } = needs;
  const work = lock(`plosket-join:${person.pubkey}:${boardId}`, async () => {
    try {
      return await join(attempt, boardId, needs);
    } catch (error) {
      const reason = joinRefusalReason(error);
      if (reason && LASTING.has(reason)) {
        await database.write(['device'], ({ device }) => forgetInvitation(device, person.pubkey, boardId));
      }
      throw error;
    }
  });
  return attempt.step(work);
}

async function join(attempt: Attempt, boardId: string, needs: JoinNeeds): Promise<JoinOutcome> {
  const { person, database, clock } = needs;
  const { here, opened, device } = await attempt.step(() =>
    database.read(['boards', 'device'], async (rows) => ({
      here: await rows.ofBoard(boardId).get('boards'),
      opened: await readPendingInvitation(rows.device, person.pubkey, boardId, nowSeconds(clock)),
      device: (await rows.device.get('identity:key:device'))?.pubkey,
    })),
  );
  if (!opened) {
    if (here && !here.ended && ownerOf(here) === person.pubkey) return { status: 'joined' };
    throw new Error('Original join invitation is unavailable');
  }
  if (here && !here.ended) {
    assertSameBoard(here, opened, person.pubkey);
    await attempt.step(() =>
      database.write(['device'], (rows) => markInvitationJoined(rows.device, person.pubkey, boardId)),
    );
    return { status: 'joined' };
  }
  if (here) assertReplaceable(here, opened, needs);

  const { authority, created, roomId, checkpoint, current, relays } = opened;
  const keys = deriveEpoch(current);
  const board = { boardId, authority, created, roomId, checkpoint, keys, secret: current.secret };
  const look = async () => {
    const found = await readBoardNow(attempt, board, relays, needs);
    return admit(found, opened, { reason: whyOvertaken(found.rekeys, board, person.pubkey), person: person.pubkey });
  };
  const approval = await attempt.step(() =>
    readPersonCredential(database, person.pubkey, String(device), nowSeconds(clock)),
  );
  let found = await look();
  if (found && !approval) {
    // nobody is asked to approve a device for a board that lets them in no more, and that may have changed when they answer
    await authoriseDevice(attempt, needs);
    found = await look();
  }
  if (!found) return { status: 'waiting', reason: 'record' };
  const way = { welcomeId: opened.welcome.id };
  const isEntered = await enterBoard(attempt, board, found, way, replacing(here, opened, needs), needs);
  return isEntered ? { status: 'joined' } : { status: 'waiting', reason: 'snapshot' };
}

/** Null as long as the record is missing by which anybody is on the board. */
function admit(
  found: Awaited<ReturnType<typeof readBoardNow>>,
  { link }: OpenedInvitation,
  { reason, person }: { readonly reason: JoinRefusalReason | null; readonly person: string },
): OpenBoardNow | null {
  if (reason) throw new JoinRefusal(reason);
  const { judged } = found;
  if (!judged) return null;
  const { mode, members, invite } = judged.body;
  const isMember = members.some(({ p }) => p === person);
  if (mode === 'approve' && !isMember) throw new JoinRefusal('unsupported');
  if (!isSameInvitation(invite, link)) throw new JoinRefusal('link-not-current');
  if (members.length >= MOST_MEMBERS && !isMember) throw new JoinRefusal('full');
  return { ...found, judged };
}

/** A board that has moved keeps its invitation: only the relays in the link are others. */
function isSameInvitation(invite: BoardRecordBody['invite'], link: string): boolean {
  try {
    const [inForce, opened] = [invite, link].map((each) => parseEpochInvitationLink(each).invitation);
    return inForce?.inviter === opened?.inviter && String(inForce?.bearer) === String(opened?.bearer);
  } catch {
    return false;
  }
}

function assertSameBoard(here: BoardRow, { authority, created }: OpenedInvitation, person: string): void {
  if (ownerOf(here) !== person) throw new Error(OF_ANOTHER);
  const { receiverAnchor: anchor } = here;
  if (anchor?.authority !== authority || anchor.created !== created) throw new Error(ANOTHER_BOARD);
}

function assertReplaceable(here: BoardRow, { current }: OpenedInvitation, { person, mayReplaceEnded }: JoinNeeds) {
  const { joinPhase, joinedPerson, ended } = here;
  const isOwn = joinPhase === 'ready' && joinedPerson === person.pubkey;
  if (!mayReplaceEnded || !isOwn || (ended?.kind !== 'removed' && ended?.kind !== 'left-out')) {
    throw new JoinRefusal('ended-copy');
  }
  if (current.epoch === 0 || current.epoch < ended.epoch) throw new JoinRefusal('link-not-current');
}

/** What is written together with the board: its link has done its work then. */
function replacing(here: BoardRow | undefined, opened: OpenedInvitation, { person, clock }: JoinNeeds): AlsoWritten {
  const { boardId, link } = opened;
  return {
    stores: here ? STORE_NAMES : ['device'],
    async write(rows) {
      const kept = await readPendingInvitation(rows.device, person.pubkey, boardId, nowSeconds(clock));
      if (kept?.link !== link) throw new Error('Join installation evidence changed');
      if (here) {
        await deleteBoardRows(rows, { boardId, person: person.pubkey });
        // it went with them
        await keepInvitation(rows.device, person.pubkey, opened, nowSeconds(clock));
      }
      await markInvitationJoined(rows.device, person.pubkey, boardId);
    },
  };
}

const ownerOf = ({ joinedPerson, creator }: BoardRow) => joinedPerson ?? creator;
