import type { AttachmentController } from '../../../lib/board/files/controller.ts';
import type { AttachmentRow } from '../../../lib/board/files/file-row.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { nextServer, originOrNull } from '../../../lib/files/blossom-address.ts';
import { safeFileName } from '../../../lib/files/file-names.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { saveFile } from '../../../lib/ui/save-file.ts';
import type { Sheet } from '../../../lib/ui/sheet.ts';
import { announceOnBoard } from '../board/announce.ts';
import { type FileAction, takeOffQuestion } from '../board/files/row-words.ts';
import type { BoardFiles } from '../board/options.ts';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';
import { relayChangeRefusalText } from '../people/place-words.ts';
import { openShareDialog } from '../share/share-dialog.tsx';
import { completionText, createFileAnnouncer } from './announcer.ts';
import { showFiles } from './controller-rows.ts';
import { attachProblemText, BLOCKED, noServersForMember, READ_ONLY } from './file-words.ts';
import { showFilePreview } from './preview.tsx';

export type CardFiles = Required<Omit<BoardFiles, 'more'>> & {
  /** Null while another window writes on the board. */
  readonly controller: AttachmentController | null;
  say(text: string): void;
};

type Deed = (files: AttachmentController, card: CardSnapshot, file: AttachmentRow) => Promise<unknown>;

/** The files on a board's cards, and the person's actions on them, while the board is on screen. */
export function createCardFiles(board: BoardOnScreen): CardFiles {
  const { boards, here } = board;
  const { document, dialogs } = boards;
  const changed = createListeners('files on cards');
  /** The last problem with files of each card. */
  const notes = new Map<string, string>();
  /** The cards to which the person has added files: news of these files is announced. */
  const cardsAddedTo = new Set<string>();
  const say = (text: string) => announceOnBoard(document.querySelector('main') ?? document.body, text);
  const announcer = createFileAnnouncer(say);
  let controller: AttachmentController | null = null;
  let stopListening = () => {};
  let preview: Sheet | null = null;

  function listen(): void {
    const next = here.session && boards.open.filesOf(here.session);
    if (next === controller) return;
    stopListening();
    controller = next;
    const ends = [
      next?.onChange(() => {
        const cards = board.view?.records.filter(({ id }) => cardsAddedTo.has(id)) ?? [];
        for (const card of cards) announcer.hear(next.rows(card));
        changed.tell();
      }),
      next?.onCompletion((file, completion) => {
        const text = completionText(file, completion);
        // the card on which that would be seen is gone
        if (text) (completion === 'card-gone' ? boards.announce : say)(text);
      }),
    ];
    stopListening = () => {
      for (const end of ends) end?.();
    };
  }
  board.onClose(here.onChange(listen));
  board.onClose(() => stopListening());
  listen();

  function note(cardId: string, text: string): void {
    notes.set(cardId, text);
    changed.tell();
  }

  /** Says why no file can be attached, and offers what would change that. */
  async function explain(cardId: string, reason: 'not-shared' | 'no-servers'): Promise<void> {
    const isUnshared = reason === 'not-shared';
    const mayChange = isUnshared ? board.view?.creationPhase : here.served?.kept;
    if (!mayChange) return note(cardId, isUnshared ? BLOCKED[reason] : noServersForMember(board.name));
    const isWanted = await dialogs.confirmInRoom(board, {
      title: 'Add file',
      message: BLOCKED[reason],
      confirmLabel: isUnshared ? 'Invite people' : 'Add a file server',
    });
    if (!isWanted) return;
    if (isUnshared) openShareDialog(board);
    else board.openPlaces('server');
  }

  /** Gives false when no file at all can be attached. With none, that is all it finds out. */
  async function attach(cardId: string, chosen: readonly File[]): Promise<boolean> {
    notes.delete(cardId);
    changed.tell();
    cardsAddedTo.add(cardId);
    const problems = (await controller?.attach(cardId, chosen)) ?? [];
    const reason = problems[0]?.kind;
    if (reason === 'not-shared' || reason === 'no-servers') {
      await explain(cardId, reason);
      return false;
    }
    if (problems.length > 0) note(cardId, problems.map(attachProblemText).join(' '));
    else if (lacksServer(cardId) && !(here.served?.kept && boards.fileServers.length > 0)) {
      // no button beside the file can name one
      await explain(cardId, 'no-servers');
    }
    return true;
  }

  function lacksServer(cardId: string): boolean {
    const card = board.view?.records.find(({ id }) => id === cardId);
    const rows = (card && controller?.rows(card)) ?? [];
    return rows.some(({ state }) => state.kind === 'queued' && state.reason === 'no-server');
  }

  const download: Deed = async (files, card, { id, name }) => {
    const content = await files.read(card, id);
    if (!content) return;
    saveFile(document, content, name);
    say(`Downloaded ${name}.`);
  };

  const deeds: Readonly<Record<FileAction, Deed>> = {
    download,
    async open(files, card, { id, name }) {
      const picture = await files.read(card, id, board.signal);
      if (!picture || !board.current()) return;
      preview?.close();
      preview = showFilePreview(board, picture, name);
    },
    async retry(files, card, file) {
      const { kind } = file.state;
      if (kind === 'gone' || kind === 'unanswered') return download(files, card, file);
      announcer.forget(file.id);
      return files.retry(file.id);
    },
    async remove(files, card, { id, name, isOnCard }) {
      if (isOnCard && !(await dialogs.confirmInRoom(board, takeOffQuestion(name, board.name)))) return;
      const result = await files.remove(card, id);
      say(`${name} is off this card.${result === 'never-attached' ? ' It hadn’t been uploaded.' : ''}`);
    },
  };

  /** The board's keeper can have it use another server of the program as well. */
  function nextServerFor({ state }: AttachmentRow): string | null {
    if (!here.served?.kept) return null;
    if (state.kind === 'queued' && state.reason === 'no-server') return originOrNull(boards.fileServers[0] ?? '');
    if (state.kind !== 'failed') return null;
    const refusing = state.failures.map(({ server }) => originOrNull(server));
    const next = nextServer(refusing.at(-1) ?? '', boards.fileServers);
    return refusing.includes(next) ? null : next;
  }

  async function sendTo(origin: string, card: CardSnapshot, file: AttachmentRow): Promise<void> {
    const moved = await here.served?.kept?.move({ addServers: [origin] });
    if (moved?.status === 'refused') return note(card.id, relayChangeRefusalText(moved, 'server'));
    announcer.forget(file.id);
    await controller?.retry(file.id);
  }

  const failed = (cardId: string, name: string) => (error: unknown) => {
    if (!board.current()) return;
    console.warn('boards: files on a card:', error);
    note(cardId, `That didn’t work with ${name}. Try again.`);
  };

  const shown = showFiles(
    {
      rows: (card) => controller?.rows(card) ?? card.attachments.map(savedRow),
      onChange: changed.add,
    },
    {
      add: (cardId, chosen) => void attach(cardId, chosen).catch(failed(cardId, chosen[0]?.name ?? 'the files')),
      run(action, card, file) {
        if (controller) void deeds[action](controller, card, file).catch(failed(card.id, file.name));
        else note(card.id, READ_ONLY);
      },
      nextServer: nextServerFor,
      sendTo: (origin, card, file) => void sendTo(origin, card, file).catch(failed(card.id, file.name)),
    },
  );

  return {
    rows: shown.rows,
    add: shown.add,
    onChange: shown.onChange,
    mayAdd: (cardId) => attach(cardId, []),
    note: (cardId) => notes.get(cardId) ?? null,
    get controller() {
      return controller;
    },
    say,
  };
}

const savedRow = ({ id, name, type, size }: CardSnapshot['attachments'][number]): AttachmentRow => ({
  id,
  name: safeFileName(name),
  type,
  size,
  isOnCard: true,
  state: { kind: 'saved' },
});
