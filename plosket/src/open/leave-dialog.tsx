/*
 * Asks for confirmation before a board leaves this device or ends for everyone, and shows how far
 * that has got. Leaving is done when its promise settles, while closing hands in a request and
 * then follows the session, so the sheet may be dismissed meanwhile. Changes of the session or of
 * the standing redraw the sheet, and what it is waiting for is worked out afresh each time.
 */
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import { removeFromDevice } from '../boards/remove-from-device.ts';

const TEXTS = {
  leave: {
    why: 'You’ll stop getting changes, and the board is removed from this device. Others keep it. Changes that have not reached a relay are lost here.',
    keep: 'Stay',
    go: 'Leave board',
    running: 'Removing this copy…',
  },
  close: {
    why: 'This board ends for everyone. Copies already on their devices stay read-only. This cannot be undone.',
    keep: 'Keep board open',
    go: 'Close board',
    running: 'Closing the board…',
  },
} as const;

/**
 * The keys are the results of waitsFor. A problem is shown in place of these texts.
 */
const WAITING = {
  offline: 'Your request is saved. Closing needs a connection; this device will try again when it can.',
  changes:
    'Your saved changes have not reached a relay. This device will keep trying. To close without them, select the checkbox and confirm again; those changes will be lost when closure is confirmed.',
  repair: 'Checking the winning board state before closing. The request is saved; the board has not closed yet.',
  relay: 'Closing is waiting for the relays. This device will try again when it can. The board has not closed yet.',
} as const;

const FAILED = 'This action did not complete. Open the board and try again.';

/** Most boards have closed by then. */
const SAID_AFTER_MS = 5_000;

/** Takes the board from this device, or ends it for all members. */
export function openLeaveDialog(board: BoardOnScreen, own: ServedHere, action: 'leave' | 'close'): void {
  const { boards, boardId } = board;
  const { session, served } = own;
  const { standing, kept } = served;
  const texts = TEXTS[action];
  // Asked anew each time, since the session may start closing while the sheet is open.
  const isClosing = () => session.snapshot().closing === true;

  openSheet(boards.document, {
    id: 'leave-board',
    label: 'leave-heading',
    focus: '.sheet-buttons button',
    life: session,
    view(sheet) {
      let isRunning = false;
      let problem = '';
      // A sheet opened on a board that is already closing gives the reason at once, without the
      // five seconds.
      let isLate = isClosing();
      let isDiscarding = false;

      /** The board's upkeep does it, whatever happens to this dialog. It closes with the board. */
      async function close(): Promise<void> {
        await kept?.close({ discardUnsent: isDiscarding });
        // The wait starts once the request has been taken. What later returns goes to onClose, so
        // the wait ends with the sheet.
        sheet.onClose(
          boards.clock.later(() => {
            isLate = true;
            sheet.redraw();
          }, SAID_AFTER_MS),
        );
      }

      async function run(): Promise<void> {
        // Only a running action blocks this, not a closing already asked for: the person may tick
        // the checkbox and confirm again.
        if (isRunning) return;
        [isRunning, problem] = [true, ''];
        sheet.redraw();
        try {
          await sheet.stayOpenFor(action === 'leave' ? removeFromDevice(boards, boardId, board.name) : close());
        } catch (error) {
          console.warn('boards: one is neither left nor closed:', error);
          const message = messageOf(error);
          // This one message tells the person what to do, so it is passed on with a full stop
          // added. It is known by its opening words, so a change to them where it is thrown makes
          // it fall back to the general text.
          problem = message.startsWith('Finish the pending board change') ? `${message}.` : FAILED;
        }
        isRunning = false;
        sheet.redraw();
      }

      // The order decides which reason is given. Being offline is said at once; the others wait
      // until isLate. Then a repair comes before unsent changes: with 3 unsent and no repair the
      // answer is changes, with 0 it is relay.
      function waitsFor(): keyof typeof WAITING | null {
        if (!isClosing()) return null;
        if (!served.isOnline()) return 'offline';
        if (!isLate) return null;
        if (standing.now.repair) return 'repair';
        return standing.now.unsent > 0 ? 'changes' : 'relay';
      }

      // Both subscriptions are handed to onClose, so that they end with the sheet.
      sheet.onClose(standing.onChange(sheet.redraw));
      sheet.onClose(session.subscribe(sheet.redraw));
      return () => {
        const waiting = waitsFor();
        // In the first seconds of a closing while online, waiting is null but this is true, so the
        // running text fills the status line.
        const isUnderWay = isRunning || isClosing();
        return (
          <SheetPage
            id="leave-heading"
            title={`${action === 'leave' ? 'Leave' : 'Close'} ${board.name}?`}
            buttons={
              <>
                <button type="button" disabled={isRunning} onClick={() => sheet.close()}>
                  {isClosing() ? 'Dismiss' : texts.keep}
                </button>
                <button class="danger primary" type="button" disabled={isRunning} onClick={() => void run()}>
                  {texts.go}
                </button>
              </>
            }
          >
            <p>{texts.why}</p>
            <p role="status">{problem || (waiting ? WAITING[waiting] : isUnderWay && texts.running)}</p>
            {waiting === 'changes' && (
              <label class="check">
                <input
                  type="checkbox"
                  checked={isDiscarding}
                  onChange={({ currentTarget }) => {
                    // Needs no redraw and sends nothing by itself; the value is read when the
                    // closing is next confirmed.
                    isDiscarding = currentTarget.checked;
                  }}
                />
                Close without sending my unsent changes
              </label>
            )}
          </SheetPage>
        );
      };
    },
  });
}
