import { fileServerOrigin } from '../../../lib/board/places/file-server-origin.ts';
import { THIS_DEVICE } from '../../../lib/board/saved-list/board-list.ts';
import { saveFileServers, UNTITLED } from '../../../lib/board/store/boards-here.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { boardAddress } from '../board/address.ts';
import { BoardMark } from '../boards/board-mark.tsx';
import { type FoundBoard, findBoards } from '../boards/found-boards.ts';
import type { PersonBoards } from '../boards/person-boards.ts';

const SERVER_NEEDED = 'Enter the HTTPS address of your file server, without a path.';
const BAD_NAME = 'Give this device a name of up to 64 characters.';
const NOT_LABELLED =
  'The board is restored, but this device’s name could not be saved. Open the board and update your private list when its file server is reachable.';
const KEEPING =
  'This device will also be able to remove people and change the board’s link. Your other keeper devices can still act.';

const LONGEST_NAME = 64;
const isDeviceName = (name: string) => name !== '' && [...name].length <= LONGEST_NAME && !/\p{Cc}/u.test(name);

/** Lists those boards of a person that are not on this device, and opens them here. */
export function findSavedBoards(boards: PersonBoards): void {
  const { document, database, person, ways } = boards;
  let found: readonly FoundBoard[] | null = null;
  let doing: string | null = 'Finding your saved boards…';
  let problem = '';
  /** The board that the person keeps, while they are asked whether this device shall keep it, too. */
  let keeping: FoundBoard | null = null;
  let restored: string | null = null;

  const sheet = openSheet(document, {
    id: 'find-boards',
    label: 'find-boards-title',
    life: boards,
    view: ({ close, onClose }) => {
      onClose(boards.hold(() => ({ joining: doing !== null })));
      return () => (
        <SheetPage id="find-boards-title" title="Find your boards" close={close}>
          <p role="status">{doing ?? summary()}</p>
          <p class="error" role="alert">
            {problem}
          </p>
          {restored && (
            <a class="button primary" href={boardAddress(restored, null)} onClick={() => close({ returnFocus: false })}>
              Open the restored board
            </a>
          )}
          {found && found.length > 0 && (
            <>
              <label class="field">
                <span class="label">Name this device</span>
                <input name="device-name" maxLength={LONGEST_NAME} autocomplete="off" defaultValue={THIS_DEVICE} />
                <span class="hint">Opening a saved board also saves this name in your private board list.</span>
              </label>
              <ul class="rows">{found.map(row)}</ul>
            </>
          )}
          {!found && !doing && (
            <form class="field" noValidate onSubmit={useServer}>
              <label for="recovery-server">File server for an older backup (optional)</label>
              <div class="with-button">
                <input id="recovery-server" name="server" type="url" autocomplete="url" placeholder="https://" />
                <button type="submit">Try again</button>
              </div>
              <p class="hint">
                Newer saved lists find their file server automatically. For an older backup, enter the server you used.
              </p>
            </form>
          )}
        </SheetPage>
      );
    },
  });

  const summary = () =>
    found && (found.length > 0 ? 'Choose a board to open on this device.' : 'No other saved boards were found.');

  function row(board: FoundBoard) {
    const { boardId, name, membership } = board;
    const isBusy = doing !== null;
    return (
      <li key={boardId} class="row found-board">
        <BoardMark boardId={boardId} name={name ?? ''} />
        <span class="row-title" dir="auto">
          {name || UNTITLED}
        </span>
        {keeping === board && <span class="row-line">{KEEPING}</span>}
        <span class="row-end board-choices">
          {keeping === board ? (
            <button class="primary" type="button" disabled={isBusy} onClick={() => void restore(board, true)}>
              Recover on this device
            </button>
          ) : (
            <>
              {membership.authorityKey && (
                <button type="button" disabled={isBusy} onClick={() => askToKeep(board)}>
                  Recover keeper access
                </button>
              )}
              <button type="button" disabled={isBusy} onClick={() => void restore(board, false)}>
                Open
              </button>
            </>
          )}
        </span>
      </li>
    );
  }

  function askToKeep(board: FoundBoard): void {
    keeping = board;
    sheet.redraw();
    sheet.dialog.querySelector<HTMLElement>('.rows .primary')?.focus();
  }

  async function work(text: string, run: () => Promise<void>): Promise<void> {
    [doing, problem] = [text, ''];
    sheet.redraw();
    try {
      await run();
    } catch (error) {
      problem = messageOf(error);
    }
    doing = null;
    sheet.redraw();
  }

  const find = () =>
    work('Finding your saved boards…', async () => {
      found = (await runAttempt(sheet, (attempt) => findBoards(attempt, boards))) ?? null;
    });

  async function useServer(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const text = new FormData(event.currentTarget as HTMLFormElement).get('server');
    const server = fileServerOrigin(text);
    if (text && !server) {
      problem = SERVER_NEEDED;
      return sheet.redraw();
    }
    if (server) await saveFileServers(database, person.pubkey, [server]);
    await find();
  }

  async function restore(board: FoundBoard, isKeeping: boolean): Promise<void> {
    const label = sheet.dialog.querySelector<HTMLInputElement>('[name="device-name"]')?.value.trim() ?? '';
    await work(`Loading ${board.name || UNTITLED}…`, async () => {
      if (!isDeviceName(label)) throw new Error(BAD_NAME);
      const boardId = await runAttempt(sheet, (attempt) => ways.openFound(attempt, board, isKeeping));
      if (!boardId) return;
      found = found?.filter((each) => each !== board) ?? null;
      // a relay that is away keeps the list waiting for minutes
      restored = boardId;
      doing = 'Saving this device in your private board list…';
      sheet.redraw();
      try {
        // goes on when the person opens the board meanwhile
        await runAttempt(boards, (attempt) => boards.saved.saveDeviceLabel(attempt, label));
      } catch (error) {
        console.warn('boards: this device is not named in the saved list:', error);
        throw new Error(NOT_LABELLED);
      }
      if (!sheet.current()) return;
      sheet.close({ returnFocus: false });
      boards.go(boardAddress(boardId, null));
    });
  }

  void find();
}
