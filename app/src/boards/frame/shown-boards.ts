import type { BoardsFrame } from '../../../../lib/board/frame.ts';
import type { RoomBoardFrame } from '../../../../lib/board/room-frame.ts';

/** The boards page while it is on screen. The window's menu takes keys that are meant for it. */
export const shownBoards = (place: HTMLElement): BoardsFrame | null =>
  place.checkVisibility() ? (place.querySelector('iframe')?.contentWindow?.plosketEmbed ?? null) : null;

/** The board of a room, while somebody works on it: otherwise, the same keys are meant for the conversation. */
export function focusedRoomBoard({ activeElement }: Document): RoomBoardFrame | null {
  const frame = activeElement?.closest('#roomBoard') ? (activeElement as Partial<HTMLIFrameElement>) : null;
  return frame?.contentWindow?.plosketRoomBoard ?? null;
}
