import { render } from 'preact';
import type { BoardCommand } from '../../../lib/board/commands.ts';
import { readCurrentRecord } from '../../../lib/board/session/installed-record.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { copyField } from '../../../lib/ui/copy-field.ts';
import type { BoardHere } from './board-here.ts';
import { BoardScreen } from './board-view.tsx';
import { rememberBoardName } from './own-boards.ts';

export type ShowBoardNeeds = {
  readonly here: BoardHere;
  readonly database: PlosketDatabase;
  /** Back to the list. */
  leave(): void;
};

/** Draws a board. Gives the end of that, which leaves it open. */
export function showBoard(root: HTMLElement, { here, database, leave }: ShowBoardNeeds): () => void {
  let view: BoardView | null = null;
  let name = '';
  let link = '';
  let note = '';
  let stopHearing = () => {};

  async function run(command: BoardCommand): Promise<boolean> {
    note = '';
    try {
      await here.board?.dispatch(command);
      if ('id' in command) keepFocus(command.id);
      return true;
    } catch (error) {
      note = `Not kept: ${messageOf(error)}`;
      draw();
      return false;
    }
  }

  /** What was moved has its button in another place, and what was removed has none. */
  function keepFocus(id: string): void {
    const { activeElement, body } = root.ownerDocument;
    if (activeElement !== body) return;
    const find = (found: string) => root.ownerDocument.getElementById(found);
    const list = view?.records.find((card) => card.id === id)?.status;
    const next = find(`menu-${id}`)?.previousElementSibling ?? find(`list-${list}`) ?? root.querySelector('h1');
    (next as HTMLElement | null)?.focus();
  }

  async function copyLink(): Promise<void> {
    link ||= await readLink(database, here.board?.boardId ?? '');
    draw();
    const field = root.querySelector<HTMLInputElement>('.board-link');
    const isCopied = field !== null && (await copyField(field));
    note = isCopied ? 'Link copied. Whoever has it can join.' : 'The link could not be copied.';
    draw();
  }

  function draw(): void {
    const { board, isOurs } = here;
    if (!board || !view) return;
    render(
      <BoardScreen
        view={view}
        isOurs={isOurs}
        link={link}
        note={note}
        showBoards={leave}
        copyLink={() => void copyLink()}
        run={run}
        dismissReplaced={board.dismissReplaced}
      />,
      root,
    );
  }

  function hear(next: BoardView): void {
    view = next;
    draw();
    if (next.name === name) return;
    name = next.name;
    rememberBoardName(database, next.boardId, name).catch((error) =>
      console.warn('boards: a name is not kept:', error),
    );
  }

  function listen(): void {
    stopHearing();
    stopHearing = here.board?.subscribe(hear) ?? (() => {});
  }

  const stopListening = here.onChange(listen);
  listen();
  return () => {
    stopListening();
    stopHearing();
    view = null;
  };
}

const readLink = (database: PlosketDatabase, boardId: string): Promise<string> =>
  database.read(['epochs', 'records'], async (all) => {
    const rows = all.ofBoard(boardId);
    const records = (await rows.all('records')).at(-1);
    const epoch = records && (await rows.get('epochs', records.epoch));
    return (epoch && readCurrentRecord(records, epoch)?.body.invite) ?? '';
  });
