import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { isSameInvitation } from '../keeper/invite-link.ts';
import { authoriseDevice, readPersonCredential } from '../keys/authorise-device.ts';
import { markInvitationJoined } from '../link/joined.ts';
import { forgetInvitation, readPendingInvitation } from '../link/pending.ts';
import type { OpenedInvitation } from '../link/read-invitation.ts';
import { JoinProblem, JoinRefusal, type JoinRefusalReason, joinRefusalReason } from '../link/refusal.ts';
import type { AlsoWritten } from '../ports.ts';
import { MOST_MEMBERS } from '../record/check-record.ts';
import type { BoardRow } from '../store/board-rows.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import { beginReading, type EnterNeeds, enterBoard, type OpenBoardNow, type SnapshotReading } from './enter-board.ts';
import { whyOvertaken } from './later-keys.ts';
import { type KnownEpoch, readBoardNow } from './read-board-now.ts';

export type JoinNeeds = EnterNeeds & {
  /** Takes up the copy again that ended for the person here. */
  readonly comeBack?: (board: AdmittedBoard, also: AlsoWritten) => Promise<void>;
};

/** What the relays say of the epoch to which a link leads that lets the person in. */
export type AdmittedBoard = KnownEpoch & { readonly secret: Uint8Array; readonly records: readonly HeldRecord[] };

export type JoinOutcome =
  | { readonly status: 'joined' }
  /** The keeper's device has to bring it to the relays. The invitation is kept, so this can be asked again at any time. */
  | { readonly status: 'waiting'; readonly reason: 'record' | 'snapshot' };

/** A link that was refused for one of these never opens the board again. */
const LASTING: ReadonlySet<JoinRefusalReason> = new Set(['closed', 'contested', 'link-not-current', 'removed-since']);

const OF_ANOTHER = 'Another account has this board on this device already.';
const ANOTHER_BOARD = 'Another board on this device has the same number. Remove that one first.';

/** Joins the board for which the person's invitation is kept here. Throws a `JoinRefusal` when the invitation has ended. */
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
  if (here) assertComesBack(here, opened, needs);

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
  let reading: SnapshotReading | undefined;
  if (found && !approval) {
    // a signer may take its time, and so does a large board
    if (!here) reading = beginReading(attempt, board, found, needs);
    // the person is not asked to approve a device for a board that no longer lets them in, and that may have changed when they answer
    await authoriseDevice(attempt, needs);
    found = await look();
  }
  if (!found) return { status: 'waiting', reason: 'record' };
  const also = concluding(opened, needs);
  const { comeBack } = needs;
  if (here && comeBack) {
    const { records } = found;
    await attempt.step(() => comeBack({ ...board, records }, also));
    return { status: 'joined' };
  }
  const way = { welcomeId: opened.welcome.id, ...(reading && { reading }) };
  const isEntered = await enterBoard(attempt, board, found, way, also, needs);
  return isEntered ? { status: 'joined' } : { status: 'waiting', reason: 'snapshot' };
}

/** Null as long as the record is missing that lists the board's members. */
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

function assertSameBoard(here: BoardRow, { authority, created }: OpenedInvitation, person: string): void {
  if (ownerOf(here) !== person) throw new JoinProblem(OF_ANOTHER);
  const { receiverAnchor: anchor } = here;
  if (anchor?.authority !== authority || anchor.created !== created) throw new JoinProblem(ANOTHER_BOARD);
}

function assertComesBack(here: BoardRow, opened: OpenedInvitation, { person, comeBack }: JoinNeeds): void {
  const { joinPhase, ended, receiverAnchor } = here;
  if (!comeBack || !joinPhase || (ended?.kind !== 'removed' && ended?.kind !== 'left-out')) {
    throw new JoinRefusal('ended-copy');
  }
  assertSameBoard(here, opened, person.pubkey);
  const { epoch } = opened.current;
  if (epoch < ended.epoch || epoch <= (receiverAnchor?.currentEpoch ?? 0)) throw new JoinRefusal('link-not-current');
}

/** What is written together with the board: its link has done its work then. */
const concluding = ({ boardId, link }: OpenedInvitation, { person, clock }: JoinNeeds): AlsoWritten => ({
  stores: ['device'],
  async write({ device }) {
    const kept = await readPendingInvitation(device, person.pubkey, boardId, nowSeconds(clock));
    if (kept?.link !== link) throw new Error('Join installation evidence changed');
    await markInvitationJoined(device, person.pubkey, boardId);
  },
});

const ownerOf = ({ joinedPerson, creator }: BoardRow) => joinedPerson ?? creator;
