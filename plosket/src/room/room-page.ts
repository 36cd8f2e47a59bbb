import { ROOM_BOARD } from '../../../lib/board/document/room-seed.ts';
import { openHostedBoard } from '../../../lib/board/hosted/hosted-board.ts';
import type { CardSummary, RoomBoardFrame, RoomBoardHost } from '../../../lib/board/room-frame.ts';
import { isHexKey } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import { boardAddress, isCardId } from '../board/address.ts';
import { announceOnBoard } from '../board/announce.ts';
import { mountBoardPage } from '../board/board-page.tsx';
import { createDrafts, type Drafts } from '../board/drafts.ts';
import { menuKeys } from '../board/menu-keys.ts';
import { readDraft } from '../board/read-draft.ts';
import { createHostedUploads } from './hosted-uploads.ts';

const CANNOT_OPEN = 'The board could not open. Close it and open it again.';

export type RoomPageNeeds = {
  readonly clock: Clock;
  readonly textSize: TextSizeSetting;
  readonly theme?: ThemeSetting | undefined;
};

export function createRoomBoardFrame(root: HTMLElement, { clock, textSize, theme }: RoomPageNeeds): RoomBoardFrame {
  const drafts = createDrafts();
  let areDraftsKept = () => false;
  const { search, showShortcuts } = menuKeys(root.ownerDocument);
  let hasStarted = false;
  let boardId: string | null = null;

  return {
    get hasPendingEdits() {
      return drafts.all().length > 0 && !areDraftsKept();
    },
    show(cardId) {
      const { defaultView: window } = root.ownerDocument;
      if (boardId === null || !window) return;
      window.location.hash = boardAddress(boardId, isCardId(cardId) ? cardId : null);
    },
    search,
    showShortcuts,
    start(host) {
      if (hasStarted) throw new Error('This board window is already connected');
      if (!isHexKey(host.self)) throw new Error('The room did not say who is editing');
      hasStarted = true;
      const life = createLife();
      try {
        areDraftsKept = keepDrafts(drafts, host, life);
        boardId = showRoomBoard(root, { host, clock, textSize, theme, drafts, life });
      } catch (error) {
        void life.close();
        const problem = root.ownerDocument.createElement('p');
        problem.role = 'alert';
        problem.textContent = messageOf(error) || CANNOT_OPEN;
        root.replaceChildren(problem);
        throw error;
      }
    },
  };
}

/** Brings back what was left on the board, and has the room keep what is typed from now on. Gives whether it has all of it. */
function keepDrafts(drafts: Drafts, { drafts: kept }: Pick<RoomBoardHost, 'drafts'>, life: Life): () => boolean {
  if (!kept) return () => false;
  const left = parseJson(String(kept.read()));
  if (Array.isArray(left)) drafts.bring(left.flatMap((draft) => readDraft(draft, ROOM_BOARD) ?? []));
  let isKept = true;
  life.onClose(
    drafts.onChange(() => {
      const all = drafts.all();
      isKept = kept.keep(all.length > 0 ? JSON.stringify(all) : '');
    }),
  );
  return () => isKept;
}

type RoomBoard = RoomPageNeeds & {
  readonly host: RoomBoardHost;
  readonly drafts: Drafts;
  readonly life: Life;
};

/** Gives the board's id. */
function showRoomBoard(root: HTMLElement, { host, clock, textSize, theme, drafts, life }: RoomBoard): string {
  const { self, files, signal } = host;
  // what comes from the room's window is copied: its lists are no lists of this one
  const board = openHostedBoard({
    self,
    clock,
    state: () => Uint8Array.from(host.state()),
    push: (update) => host.push(update),
  });
  life.onClose(board.close);
  const uploads =
    files &&
    createHostedUploads({
      board,
      host: files,
      self,
      dialogs: createDialogQueue(root.ownerDocument),
      say: (text) => announceOnBoard(root, text),
    });
  if (uploads) life.onClose(uploads.close);

  const withCard = (run: (card: CardSummary) => void) => (cardId: string) => {
    const card = board.snapshot().records.find(({ id }) => id === cardId);
    if (card) run({ id: card.id, title: card.title, description: card.description });
  };
  async function exportBoard(): Promise<void> {
    const { openExport } = await import('../files/export-dialog.tsx');
    const { ownerDocument: document } = root;
    openExport({
      document,
      clock,
      life,
      view: board.snapshot,
      ...(host.save && { save: (file, name) => host.save?.(file, name) }),
    });
  }
  root.replaceChildren();
  const unmount = mountBoardPage(
    root,
    board,
    { personPubkey: self },
    {
      clock,
      drafts,
      textSize,
      ...(theme && { theme }),
      roomBoard: true,
      members: () => Array.from(host.members(), ({ pubkey, name }) => ({ pubkey, name })),
      statusNote: () => host.status?.() ?? null,
      ...(uploads && { files: uploads }),
      ...(host.invite && { actions: () => [{ label: 'Invite people', run: () => host.invite?.() }] }),
      ...(host.discuss && { discuss: withCard((card) => host.discuss?.(card)) }),
      ...(host.assign && { agents: { label: 'Assign to agent', open: withCard((card) => host.assign?.(card)) } }),
      more: () => [[{ label: 'Export board', run: exportBoard }]],
    },
  );
  life.onClose(unmount);
  life.onClose(host.subscribe((update) => board.applyRemote(Uint8Array.from(update))));
  const stopHearing = host.changed?.(board.notify);
  if (stopHearing) life.onClose(stopHearing);
  signal?.addEventListener('abort', () => void life.close(), { once: true });
  if (signal?.aborted) void life.close();
  return board.boardId;
}
