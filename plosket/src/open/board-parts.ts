import { chatPart } from '../agents/chat-part.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { endedPart } from '../ended/ended-part.ts';
import { filesPart } from '../files/files-part.ts';
import { roomSharePart } from '../share/room-share-part.ts';
import { sharePart } from '../share/share-part.ts';
import { leavePart } from './leave-part.ts';
import { peoplePart } from './people-part.tsx';
import { sizePart } from './size-part.ts';
import { statusPart } from './status-part.ts';
import { unsavedPart } from './unsaved-part.ts';
import { windowsPart } from './windows-part.ts';

/** All that a board has on screen beside its lists, in the order in which it shows. A new subject adds a line. */
export const BOARD_PARTS: readonly ((board: BoardOnScreen) => BoardPart)[] = [
  windowsPart,
  statusPart,
  endedPart,
  unsavedPart,
  sharePart,
  roomSharePart,
  peoplePart,
  filesPart,
  sizePart,
  chatPart,
  leavePart,
];
