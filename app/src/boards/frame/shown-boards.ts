import type { BoardsFrame } from '../../../../lib/board/frame.ts';

/** The boards page while it is on screen. The window's menu takes keys that are meant for it. */
export const shownBoards = (place: HTMLElement): BoardsFrame | null =>
  place.checkVisibility() ? (place.querySelector('iframe')?.contentWindow?.plosketEmbed ?? null) : null;
