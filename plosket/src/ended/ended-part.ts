/*
 * Turns the ended state of a board into notices and a menu entry. Before the person acknowledges
 * it, the notice explains the ending and offers to keep or remove the copy; afterwards one
 * read-only line remains and removal moves to the menu. Both routes to removal share the same
 * question, and actions appear only while there is a session.
 */
import { acknowledgeEndedBoard } from '../../../lib/board/epochs/ending.ts';
import type { BoardNotice } from '../board/options.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { removeFromDevice } from '../boards/remove-from-device.ts';
import { endedBoardText, readOnlyLine, removeFromDeviceQuestion, unsentChangesText } from './ended-words.ts';

const NOT_REMOVED = 'Couldn’t remove it from this device. Nothing was deleted. Try again.';

/** Says that a board has ended here, and what can be done with the copy that is left. */
export function endedPart(board: BoardOnScreen): BoardPart {
  const { boards, boardId, here } = board;

  async function keep(): Promise<void> {
    // Read when the button is pressed, not when the notice was built, as the session may have gone
    // in between.
    const { session } = here;
    if (!session) return;
    await acknowledgeEndedBoard({ session, person: boards.person });
    board.redraw();
  }

  async function remove(unsentChanges: number): Promise<void> {
    const isMeant = await boards.dialogs.confirmInRoom(board, {
      title: 'Remove from this device?',
      message: removeFromDeviceQuestion(board.name, unsentChanges),
      confirmLabel: 'Remove from this device',
      cancelLabel: 'Keep it here',
      danger: true,
    });
    // Declining leaves the board, its drafts and the notice as they were.
    if (!isMeant) return;
    try {
      await removeFromDevice(boards, boardId, board.name);
    } catch (error) {
      console.warn('boards: one was not removed:', error);
      boards.announce(NOT_REMOVED);
    }
  }

  // Makes a plain callback of async work, so that a rejection does not go unhandled. It is logged
  // only while the board is still current. A failed removal is already caught in remove; what
  // arrives here comes from keep or from the question itself.
  const doing = (work: () => Promise<void>) => () =>
    void work().catch((error) => board.current() && console.warn('boards: one that has ended:', error));

  return {
    notices({ ended, name }): readonly BoardNotice[] {
      if (!ended) return [];
      const { kind, unsentChanges, acknowledged } = ended;
      if (acknowledged) return [{ id: 'ended', text: readOnlyLine(ended) }];
      // Null when nothing is unsent, and then the spread below adds no detail to the notice.
      const detail = unsentChangesText(unsentChanges, kind);
      return [
        {
          id: 'ended',
          text: endedBoardText(ended, name),
          ...(detail && { detail }),
          actions: here.session
            ? [
                { label: 'Keep read-only copy', run: doing(keep) },
                { label: 'Remove from this device', isDanger: true, run: doing(() => remove(unsentChanges)) },
              ]
            : [],
        },
      ];
    },
    more: ({ ended }) =>
      ended?.acknowledged && here.session
        ? [{ label: 'Remove from this device…', danger: true, run: doing(() => remove(ended.unsentChanges)) }]
        : [],
  };
}
