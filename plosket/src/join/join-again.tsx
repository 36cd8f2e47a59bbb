import { joinFailureText, joinRefusalText } from '../../../lib/board/link/refusal.ts';
import type { DeviceBoard } from '../../../lib/board/store/boards-here.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { boardAddress } from '../board/address.ts';
import { BoardMark } from '../boards/board-mark.tsx';
import type { Invitation } from '../boards/invitation.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

const JOINING = 'Joining. Your signer may ask you to approve.';
const ELSEWHERE = 'This board is open in another tab or window. Close it there, then try again.';
const STILL_HERE = 'The read-only copy is still on this device.';
const STAYS = 'The read-only copy stays on this device until then.';

const offer = (name: string) =>
  `You can join ${name} again with this link. Changes on this device that others haven’t seen are added again as new changes, as far as they still fit the board. Where someone has changed the same thing since, your change replaces theirs.`;

const NO_WAY_BACK =
  'You were removed from this board, or left out of its latest key, so this link can’t bring it back here.';
const READ_ONLY = 'What was already on this device is still here, read-only.';

/** Shows a link to a board that has ended for the person here. Null for a link from before that end. */
export function showEndedInvitation(boards: PersonBoards, board: DeviceBoard, invitation: Invitation | null): void {
  const { person, ways } = boards;
  const { boardId } = board;
  const called = (board.name || invitation?.name || '').trim();
  if (!invitation) boards.invitation = null;
  const here = boards.open.open(boardId);
  let isJoining = false;
  let isWaiting = false;
  let problem = '';

  const screen = boards.show({
    title: called || 'This board',
    focus: '.door-card > .primary',
    view: () => (
      <section class="door">
        <div class="door-card">
          <BoardMark boardId={boardId} name={called} />
          <h1 id="ended-link-heading" tabIndex={-1}>
            {called || 'This board'} ended on this device
          </h1>
          <p>{invitation ? offer(called || 'this board') : `${NO_WAY_BACK} ${READ_ONLY}`}</p>
          {invitation && (
            <button
              class="primary"
              type="button"
              aria-disabled={isJoining}
              onClick={() => void joinAgain(invitation.link)}
            >
              Join again
            </button>
          )}
          <p class="hint" role="status">
            {isJoining && JOINING}
            {isWaiting && `${joinRefusalText('waiting', called)} ${STAYS}`}
          </p>
          <p class="door-problem" role="alert">
            {problem}
          </p>
          <a class={invitation ? 'button' : 'button primary'} href={boardAddress(boardId, null)}>
            Open the read-only copy
          </a>
          <a class="button door-instead" href="#/">
            Back to boards
          </a>
        </div>
      </section>
    ),
  });
  screen.onClose(boards.hold(() => ({ joining: isJoining })));

  /** A large copy takes a while to be read. Resolves as well when it cannot be. */
  const untilRead = (): Promise<void> =>
    new Promise((resolve) => {
      if (here.board || !here.current()) return resolve();
      here.onClose(resolve);
      screen.onClose(here.onChange(resolve));
    });

  async function joinAgain(link: string): Promise<void> {
    if (isJoining) return;
    [isJoining, isWaiting, problem] = [true, false, ''];
    screen.redraw();
    await untilRead();
    const { board: copy, session } = here;
    if (!session) {
      [isJoining, problem] = [false, copy ? ELSEWHERE : joinRefusalText('ended-copy', called)];
      return screen.redraw();
    }
    try {
      const entered = await runAttempt(person, (attempt) => ways.comeBack(attempt, link, session));
      if (entered?.status === 'joined' && screen.current()) {
        boards.invitation = null;
        boards.announce(`You’re in ${called || 'the board'} again.`);
        return boards.go(boardAddress(boardId, null));
      }
      isWaiting = entered?.status === 'waiting';
    } catch (error) {
      console.warn('boards: one was not joined again:', error);
      problem = `${joinFailureText(error, { name: called, isOnline: navigator.onLine })} ${STILL_HERE}`;
    }
    isJoining = false;
    screen.redraw();
  }
}
