import type { PendingApproval } from '../../../lib/board/approval/pending.ts';
import { joinFailureText, joinRefusalText } from '../../../lib/board/link/refusal.ts';
import { listDeviceBoards } from '../../../lib/board/store/boards-here.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { boardAddress } from '../board/address.ts';
import { BoardMark } from '../boards/board-mark.tsx';
import type { PersonBoards } from '../boards/person-boards.ts';
import { showEndedInvitation } from './join-again.tsx';
import { findKnownBoard } from './known-board.ts';

const HOW =
  'Use this link to join, or ask whoever looks after the board to approve you. Only a completed join lets this device read and edit the board.';
const JOINING = 'Joining. Your signer may ask you to approve.';
const ASKED = 'Your request is waiting for approval. You can return to Boards and check it later.';
const DECLINED = 'Your request was declined. You can ask again.';

const NO_LINK = {
  broken: ['This invite link doesn’t work', 'The link may be cut short. Ask for the link again, and open all of it.'],
  forgotten: [
    'Open the invite link again',
    'For your safety the link is not kept until you join. Open the link you were sent again.',
  ],
} as const;

/** Shows the door of a board to which the person has a link. */
export async function showJoin(boards: PersonBoards, attempt: Attempt): Promise<void> {
  const { invitation } = boards;
  if (!invitation || invitation === 'broken') return showNoLink(boards, invitation ? 'broken' : 'forgotten');
  const known = await attempt.step(findKnownBoard(boards, invitation.link));
  if (known?.ended) return showEndedInvitation(boards, known, known.mayComeBack ? invitation : null);
  if (known) {
    boards.invitation = null;
    return boards.go(boardAddress(known.boardId, null));
  }

  const { link, name } = invitation;
  const { person, database, device, ways } = boards;
  const { asking } = ways;
  /** Known from the first answer on. */
  let boardId: string | null = null;
  let request: PendingApproval | null = await attempt.step(readRequest());
  let isJoining = false;
  /** The board comes by itself then. */
  let isWaiting = false;
  let problem = '';
  const isAsked = () => request?.status === 'waiting' || request?.status === 'approved';

  async function readRequest(): Promise<PendingApproval | null> {
    return (await asking.list()).find((each) => each.link === link) ?? null;
  }

  function progress(): string {
    if (isJoining) return JOINING;
    if (isAsked()) return ASKED;
    return isWaiting ? joinRefusalText('waiting', name ?? '') : '';
  }

  const screen = boards.show({
    title: name ? `Join ${name}` : 'Join a board',
    focus: '.door-card > .primary',
    view: () => (
      <section class="door">
        <div class="door-card">
          <BoardMark name={name ?? ''} />
          <h1 id="join-heading" tabIndex={-1}>
            {name ? `You’re invited to ${name}` : 'You’re invited to a board'}
          </h1>
          <p>{HOW}</p>
          {!isAsked() && (
            <button class="primary" type="button" aria-disabled={isJoining} onClick={() => void join()}>
              {name ? `Join ${name}` : 'Join board'}
            </button>
          )}
          <p class="hint" role="status">
            {progress()}
          </p>
          <p class="door-problem" role="alert">
            {problem || (request?.status === 'declined' && !isJoining ? DECLINED : '')}
          </p>
          {request?.status === 'waiting' && (
            <button type="button" onClick={() => request && void asking.takeBack(request.id).then(look)}>
              Cancel request
            </button>
          )}
          <a class="button door-instead" href="#/">
            {isAsked() ? 'Back to boards' : 'Not now'}
          </a>
        </div>
      </section>
    ),
  });
  screen.onClose(boards.hold(() => ({ joining: isJoining })));
  for (const news of [asking, ways]) screen.onClose(news.onChange(() => void look()));

  /** Looks whether the keeper has let the person in meanwhile. */
  async function look(): Promise<void> {
    request = await readRequest();
    const here = await listDeviceBoards(database, { person: person.pubkey, device });
    const come = here.find((board) => !board.ended && board.boardId === (boardId ?? request?.boardId));
    if (!screen.current()) return;
    if (come) arrive(come.boardId, come.name ?? name);
    else screen.redraw();
  }

  function arrive(id: string, called: string | null): void {
    boards.invitation = null;
    boards.announce(`You’re in ${called?.trim() || 'the board'}.`);
    boards.go(boardAddress(id, null));
  }

  async function askToComeBack(id: string): Promise<void> {
    const here = await listDeviceBoards(database, { person: person.pubkey, device });
    const copy = here.find((board) => board.boardId === id);
    if (copy && screen.current()) showEndedInvitation(boards, copy, { link, name });
  }

  async function join(): Promise<void> {
    if (isJoining) return;
    [isJoining, problem] = [true, ''];
    screen.redraw();
    try {
      const entered = await runAttempt(person, (joining) => ways.enter(joining, link));
      boardId = entered?.boardId ?? null;
      if (entered?.status === 'ended') return await askToComeBack(entered.boardId);
      isWaiting = entered?.status === 'waiting';
    } catch (error) {
      console.warn('boards: nobody came onto one by a link:', error);
      problem = joinFailureText(error, { name: name ?? '', isOnline: navigator.onLine });
    }
    isJoining = false;
    await look();
  }
}

function showNoLink(boards: PersonBoards, why: keyof typeof NO_LINK): void {
  const [heading, text] = NO_LINK[why];
  boards.show({
    title: 'Invite link',
    view: () => (
      <section class="door">
        <div class="door-card">
          <h1 tabIndex={-1} aria-describedby="screen-explanation">
            {heading}
          </h1>
          <p id="screen-explanation">{text}</p>
          <a class="button primary" href="#/">
            Open Boards
          </a>
        </div>
      </section>
    ),
  });
}
