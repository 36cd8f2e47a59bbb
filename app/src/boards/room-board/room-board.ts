import type { CardSummary } from '../../../../lib/board/room-frame.ts';
import type { RoomBoardLog } from '../../../../lib/board/room-log/room-board-log.ts';
import { BOARD_CHANNEL } from '../../../../lib/chat/board-chunks.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { Composer } from '../../conversation/composer/composer.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomCollection } from '../../records/room-collections.ts';
import type { RoomBoardPanel } from './panel.tsx';

/** The one board that all members of a room share. */
export type RoomBoard = {
  readonly isOpen: boolean;
  toggle(): void;
  onChange(listener: () => void): () => void;
};

export type RoomBoardNeeds = {
  readonly place: HTMLElement;
  readonly files: Pick<RoomFiles, 'attach' | 'receive'>;
  readonly composer: Pick<Composer, 'draft' | 'focus'>;
  /** Turns to the room's own conversation. */
  showChat(): void;
  /** Makes a task of a card. */
  assign(card: CardSummary): void;
  /** Invites people into the room. Null where no others can come in. */
  readonly invite: (() => void) | null;
  /** Where a room has no board, its people have their own. */
  showOwnBoards(): void;
};

const DRAFT_IN_THE_WAY = 'Your chat draft is still here. Send or clear it before adding this card.';
const CARD_ADDED = 'Card title added to your draft. Finish it before sending to the room.';
const LONGEST_TITLE = 200;

export function followRoomBoard(room: OpenRoom, needs: RoomBoardNeeds): RoomBoard {
  const { session, page, say } = room;
  const { roomId, participant } = session;
  const { place, files, composer, showChat, invite } = needs;
  // a quiet room does not show its relays when members do something, and a board would
  const isAllowed = !room.access?.policy?.quiet;
  // it goes with the room: see `createRoomForgetting`
  const records = roomCollection(page.largeRecords, 'board', roomId, participant);
  const listeners = createListeners('room board');
  let opening: Promise<RoomBoardLog> | null = null;
  let panel: RoomBoardPanel | null = null;
  let isOpen = false;
  let isOnScreen = false;

  function openLog(): Promise<RoomBoardLog> {
    opening ??= import('../../../../lib/board/room-log/room-board-log.ts')
      .then(({ openRoomBoardLog }) =>
        openRoomBoardLog({
          channel: session.dataChannel(BOARD_CHANNEL),
          self: participant,
          keepsRoom: session.keepsRoom,
          records,
          random: page.random,
        }),
      )
      .catch((error) => {
        opening = null;
        throw error;
      });
    return opening;
  }

  /** What was written here last may still have to go out, and newcomers may need what only this device has. */
  async function openKept(): Promise<void> {
    await session.chat.enoughToShow;
    if (room.current() && (await records.all()).size > 0 && room.current()) await openLog();
  }

  function draw(): void {
    panel?.show(isOpen && isOnScreen);
    listeners.tell();
  }

  async function show(): Promise<void> {
    isOpen = true;
    draw();
    try {
      const [log, { openRoomBoard }] = await Promise.all([openLog(), import('./panel.tsx')]);
      if (!room.current()) return;
      panel ??= openRoomBoard(room, { place, log, files, discuss, assign: needs.assign, invite });
    } catch (error) {
      isOpen = false;
      say({ text: messageOf(error) || 'The board could not open.', kind: 'problem' });
    }
    draw();
  }

  function hide(): void {
    isOpen = false;
    draw();
  }

  function discuss({ title }: CardSummary): void {
    hide();
    showChat();
    const draft = composer.draft(roomId);
    const isFree = draft.text.trim() === '';
    if (isFree) draft.write(`About “${title.replace(/\s+/g, ' ').trim().slice(0, LONGEST_TITLE)}” on the board: `);
    composer.focus();
    say(isFree ? { text: CARD_ADDED, kind: 'done' } : { text: DRAFT_IN_THE_WAY, kind: 'problem' });
  }

  if (isAllowed) openKept().catch((error) => console.warn('The room’s board could not be opened:', error));
  page.stage.whileShown(room, (shown) => {
    isOnScreen = true;
    draw();
    shown.onClose(() => {
      isOnScreen = false;
      draw();
    });
  });
  room.onClose(async () => {
    panel?.close();
    listeners.clear();
    await opening?.then((log) => log.close());
  });

  return {
    get isOpen() {
      return isOpen;
    },
    toggle() {
      if (!isAllowed) needs.showOwnBoards();
      else if (isOpen) hide();
      else void show();
    },
    onChange: listeners.add,
  };
}
