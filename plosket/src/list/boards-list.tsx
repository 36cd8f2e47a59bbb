import type { PendingApproval } from '../../../lib/board/approval/pending.ts';
import {
  type DeviceBoard,
  listDeviceBoards,
  readKeyBackup,
  saveKeyBackup,
  UNTITLED,
} from '../../../lib/board/store/boards-here.ts';
import type { Attempt } from '../../../lib/flow/attempt.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { signOut } from '../account/sign-out.ts';
import { boardAddress } from '../board/address.ts';
import { BoardMark } from '../boards/board-mark.tsx';
import { nameInLink } from '../boards/invitation.ts';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';
import { dismissStorageWarning, readStorageAnswer, storageWarning } from '../boards/storage-warning.ts';
import { Way } from '../boards/way.tsx';
import { searchBoards, showAccount, showDevices } from './board-search.ts';
import { boardListTag } from './list-words.ts';

const NONE = 'No boards on this device yet.';
const BACK_UP = 'Back up your key before you rely on these boards.';
const HOW_TO_JOIN = 'To join someone else’s board, open the invite link they sent you.';

/** Shows the boards that the person has on this device, and the ways to more. */
export async function showBoardsList(boards: PersonBoards, attempt: Attempt): Promise<void> {
  const { database, device, document, clock, host, account, storage } = boards;
  const person = boards.person.pubkey;
  const { asking } = boards.ways;
  let own: readonly DeviceBoard[] = [];
  let asked: readonly PendingApproval[] = [];
  let isBackedUp = true;
  let warning: string | null = null;

  /** The person may have left meanwhile. */
  const failed = (what: string) => (error: unknown) => boards.current() && console.warn(`boards: ${what}:`, error);

  async function read(): Promise<void> {
    const [here, requests, backup, answer] = await Promise.all([
      listDeviceBoards(database, { person, device }),
      asking.list(),
      readKeyBackup(database, person),
      readStorageAnswer(database),
    ]);
    own = here;
    // a board may have come another way, before the request knows
    asked = requests.filter(({ boardId }) => !here.some((board) => board.boardId === boardId && !board.ended));
    isBackedUp = typeof backup === 'number';
    warning = storageWarning(answer, storage);
    host.onBoards?.(
      own.map(({ boardId, name, ended }) => ({ boardId, name: name || UNTITLED, ended: Boolean(ended) })),
    );
    // what could not go out before the program closed goes now
    boards.open.goOn(own).catch(failed('some may still wait to be sent'));
  }

  await attempt.step(read());
  const screen = boards.show({
    title: 'Boards',
    view: () => (
      <div class="boards-screen">
        <header class="settings-head">
          <h1 id="boards-heading" tabIndex={-1}>
            Boards
          </h1>
          <button
            class="icon-button"
            type="button"
            aria-label="Search"
            title="Search"
            onClick={() => void searchBoards(boards)}
          >
            <Icon name="search" />
          </button>
          <a class="button primary" href="#/new">
            {own.length > 0 ? 'Create a board' : 'Create board'}
          </a>
        </header>
        <section class="settings-page" aria-labelledby="boards-heading">
          {boards.removed && (
            <p class="notice with-action" role="status">
              <span dir="auto">{boards.removed}</span>
              <button class="link-button" type="button" onClick={() => dismiss(() => (boards.removed = null))}>
                Dismiss
              </button>
            </p>
          )}
          {!isBackedUp && own.length > 0 && (
            <p class="notice with-action">
              <span>{BACK_UP}</span>
              <button class="link-button" type="button" onClick={() => void backedUp()}>
                I’ve backed it up
              </button>
            </p>
          )}
          {warning && (
            <p class="notice with-action">
              <span>{warning}</span>
              <button class="link-button" type="button" onClick={() => void seen()}>
                Dismiss
              </button>
            </p>
          )}
          {own.length > 0 ? (
            <ul class="rows board-list">
              {own.map((board) => (
                <BoardRow key={board.boardId} {...board} />
              ))}
            </ul>
          ) : (
            <p class="rows-text">{NONE}</p>
          )}
          <Requests asked={asked} check={check} />
          <div class="rows">
            <Way icon="folder" title="Import a board" go={() => void importBoard()} />
            <Way
              icon="search"
              title="Find your boards"
              line="From your saved list, on a file server"
              go={() => void findSaved()}
            />
            <Way icon="devices" title="Your devices" go={() => void showDevices(boards)} />
            {account && (
              <>
                <Way icon="person" title="Account" go={() => void lookAtAccount(account)} />
                <Way icon="leave" title="Sign out" go={() => void signOut(boards, account)} />
              </>
            )}
          </div>
          <p class="rows-text">{HOW_TO_JOIN}</p>
        </section>
      </div>
    ),
  });
  const readAgain = () => void read().then(screen.redraw, failed('the list is old'));
  screen.onClose(asking.onChange(readAgain));
  screen.onClose(boards.ways.onChange(readAgain));
  screen.onClose(boards.open.onNamed(readAgain));

  function dismiss(forget: () => void): void {
    forget();
    screen.redraw();
    document.getElementById('boards-heading')?.focus();
  }

  async function backedUp(): Promise<void> {
    await saveKeyBackup(database, person, clock.nowMs());
    dismiss(() => {
      isBackedUp = true;
    });
  }

  async function seen(): Promise<void> {
    await dismissStorageWarning(database, clock.nowMs());
    dismiss(() => {
      warning = null;
    });
  }

  async function lookAtAccount(own: OwnAccount): Promise<void> {
    const sheet = await showAccount(boards, own);
    sheet?.onClose(readAgain);
  }

  function check({ id, link, status }: PendingApproval): void {
    if (status === 'ended') void asking.forget(id);
    else boards.openInvitation(link);
  }

  async function importBoard(): Promise<void> {
    const { openImport } = await import('./import-dialog.tsx');
    await openImport(boards);
  }

  async function findSaved(): Promise<void> {
    const { findSavedBoards } = await import('./find-boards.tsx');
    findSavedBoards(boards);
  }
}

const BoardRow = (board: DeviceBoard) => (
  <li>
    <a class="row" href={boardAddress(board.boardId, null)}>
      <BoardMark boardId={board.boardId} name={board.name || UNTITLED} />
      <span class="row-title" dir="auto">
        {board.name || UNTITLED}
      </span>
      <span class="row-side">{boardListTag(board)}</span>
    </a>
  </li>
);

/** What is so, and what can be done. One that was taken back is over. */
const REQUESTS: Readonly<
  Record<Exclude<PendingApproval['status'], 'cancelled'>, readonly [text: string, button: string]>
> = {
  waiting: ['Waiting for approval', 'Check request'],
  approved: ['You were let in', 'Open approved board'],
  declined: ['Your request was declined. You can ask again.', 'Ask again'],
  ended: ['This invite link no longer works. Ask for a new one.', 'Forget'],
};

type RequestsProps = { readonly asked: readonly PendingApproval[]; check(request: PendingApproval): void };

/** Boards onto which the person has asked to come. */
function Requests({ asked, check }: RequestsProps) {
  const open = asked.flatMap((request) => {
    const { status } = request;
    return status === 'cancelled' ? [] : [{ request, words: REQUESTS[status] }];
  });
  if (open.length === 0) return null;
  return (
    <>
      <h2 class="list-heading">Join requests</h2>
      <ul class="rows" aria-live="polite">
        {open.map(({ request, words: [text, button] }) => {
          const { id, boardId, link, changedAt } = request;
          const name = nameInLink(link);
          const title = name ?? `Asked on ${formatDayOfYear(changedAt)}`;
          return (
            <li key={id} class="row">
              <BoardMark boardId={boardId} name={name ?? ''} />
              <span class="row-title" dir="auto">
                {title}
              </span>
              <span class="row-line">{text}</span>
              <button class="row-end" type="button" aria-label={`${button}: ${title}`} onClick={() => check(request)}>
                {button}
              </button>
            </li>
          );
        })}
      </ul>
    </>
  );
}
