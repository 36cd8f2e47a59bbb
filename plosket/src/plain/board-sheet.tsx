/*
 * Opens a sheet about a board and keeps it current while it is open. The caller brings `read` and
 * `view`; this code decides when to read again: on a timer, when the session, the standing or the
 * approvals change, and after each action. The state lives in closure variables, so a change to it
 * shows only after redraw.
 */
import type { ComponentChildren } from 'preact';
import type { BoardSession } from '../../../lib/board/ports.ts';
import type { ServedBoard } from '../../../lib/board/serve-board.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { problemText } from './board-texts.ts';

/** A board on which this window writes, and which it serves. */
export type OwnBoardHere = {
  readonly session: BoardSession;
  readonly served: ServedBoard;
  readonly clock: Clock;
};

/** A new key changes nothing that the board shows. */
const LOOK_MS = 3_000;

type BoardSheet<Found> = OwnBoardHere & {
  readonly document: Document;
  readonly id: string;
  readonly title: string;
  /** What it tells, as it is stored. */
  read(): Promise<Found>;
  view(found: Found, acting: Acting): ComponentChildren;
};

/** One thing at a time. What it gives is said below. */
export type Acting = {
  readonly isBusy: boolean;
  act(work: () => Promise<string>): void;
};

/** Tells of the board, and follows it until somebody closes the sheet. */
export async function openBoardSheet<Found>(needs: BoardSheet<Found>): Promise<void> {
  const { document, session, served, clock, id, title, read, view } = needs;
  // Awaited before the sheet opens, so view has something to show from the start. If it fails, no
  // sheet opens and the caller gets the error.
  let found = await read();
  openSheet(document, {
    id,
    label: `${id}-title`,
    life: session,
    view({ redraw, close, current, onClose }) {
      let note = '';
      let isBusy = false;
      let isReading = false;
      let isAskedAgain = false;

      async function readAgain(): Promise<void> {
        isAskedAgain = true;
        // A call during a read only leaves its flag for the loop below. Five changes during one
        // read therefore cost a single further read.
        if (isReading) return;
        isReading = true;
        while (isAskedAgain && current()) {
          isAskedAgain = false;
          found = await read();
          redraw();
        }
        isReading = false;
      }
      const look = () =>
        void readAgain().catch((error) => {
          // An error skips the reset at the end of readAgain. Without this one, later calls would
          // return early for good. The sheet keeps what it showed, and the next look tries again.
          isReading = false;
          if (session.current()) console.warn('boards: a sheet is not up to date:', error);
        });

      async function act(work: () => Promise<string>): Promise<void> {
        // A press while something is under way is dropped, not queued.
        if (isBusy) return;
        [isBusy, note] = [true, ''];
        redraw();
        try {
          note = await work();
        } catch (error) {
          note = problemText(error);
        }
        isBusy = false;
        redraw();
        look();
      }

      onClose(every(clock, LOOK_MS, look));
      onClose(session.subscribe(look));
      onClose(served.standing.onChange(look));
      if (served.kept) onClose(served.kept.approvals.onChange(look));
      return () => (
        <SheetPage id={`${id}-title`} title={title} close={close}>
          {view(found, { isBusy, act: (work) => void act(work) })}
          <p class="hint" role="status">
            {note}
          </p>
        </SheetPage>
      );
    },
  });
}
