/*
 * Lays the marks of a share over the screen itself, in one of two ways. showMarksOnScreen opens a
 * board and a toolbar as own windows and renders both from one shared flag, whether the person is
 * drawing. showMarksByCompositor opens no window: it sends strokes to the desktop under a lease
 * and turns the commands that come back into pen strokes, wiping or stopping. In both, the given
 * life holds all that was opened or listened to, and is closed when the marks cannot be shown.
 */
import { render } from 'preact';
import type { SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import { isRecord } from '../../../../../lib/check.ts';
import type { QuendleDesktop } from '../../../../../lib/desktop-bridge.ts';
import type { Life } from '../../../../../lib/flow/life.ts';
import { openOwnWindow } from '../../../shell/own-window.ts';
import type { CallMarks } from '../marks/call-marks.ts';
import { colourAuthors } from '../marks/mark-colours.ts';
import { DrawingBoard } from './windows/drawing-board.tsx';

export type MarksBridge = Pick<
  QuendleDesktop,
  | 'marksAction'
  | 'onMarksDrawing'
  | 'compositorMarksBegin'
  | 'compositorMarksPaint'
  | 'compositorMarksEnd'
  | 'onCompositorMark'
>;

export type MarksOnScreenNeeds = {
  readonly page: Window;
  readonly desktop: MarksBridge;
  readonly marks: CallMarks;
  readonly shareId: string;
  /** The person wants to share no longer. */
  stop(): void;
};

/** The desktop takes no more. */
const MOST_STROKES = 100;

/** Shows what everybody draws on a shared screen over the screen itself, where the person can draw, too. */
export function showMarksOnScreen(life: Life, { page, desktop, marks, shareId, stop }: MarksOnScreenNeeds): void {
  const board = openOwnWindow(page, {
    title: 'Marks on your share',
    features: 'popup,width=400,height=300',
    address: 'about:blank#quendle-share-marks',
  });
  // Asked for only if the board came, since one is of no use without the other.
  const tools =
    board &&
    openOwnWindow(page, {
      title: 'Share drawing controls',
      features: 'popup,width=290,height=48',
      address: 'about:blank#quendle-share-mark-tools',
    });
  for (const own of [board, tools]) {
    if (!own) continue;
    // neither waits for the other
    life.onClose(() => void own.close());
    // Either window closing ends the life, which closes both, so no board is left lying over the
    // screen without its controls.
    own.onClose(() => void life.close());
    own.body.className = 'screen-tool';
  }
  // One of them may have opened already. Closing the life takes it away again.
  if (!board || !tools) return void life.close();

  const pen = marks.openPen(() => shareId);
  const [boardBody, toolsBody] = [board.body, tools.body];
  let isDrawing = false;

  // Renders both windows together, so that the button and the board agree on whether the person is
  // drawing.
  function draw(): void {
    render(
      <DrawingBoard
        marks={marks}
        pen={pen}
        shareId={shareId}
        isDrawing={isDrawing}
        isCutOut
        name="Draw on your shared window or screen"
      />,
      boardBody,
    );
    render(
      <section class="share-toolbar in-call" role="toolbar" aria-label="Share drawing controls">
        <button type="button" aria-pressed={isDrawing} onClick={() => turn(!isDrawing)}>
          {isDrawing ? 'Use window' : 'Draw'}
        </button>
        <button type="button" onClick={() => marks.wipe(shareId)}>
          Clear marks
        </button>
        <button class="danger" type="button" onClick={stop}>
          Stop sharing
        </button>
      </section>,
      toolsBody,
    );
  }

  // Takes over a state the desktop itself has told, so it does not report it back. Changes made by
  // the person go through turn(), which does.
  function follow(next: boolean): void {
    isDrawing = next;
    draw();
  }

  function turn(next: boolean): void {
    follow(next);
    desktop.marksAction('draw', next);
  }

  // Gives the shared window back by key, as long as the toolbar has the keyboard.
  tools.window.addEventListener('keydown', ({ key }) => key === 'Escape' && turn(false));
  life.onClose(desktop.onMarksDrawing(follow));
  life.onClose(() => desktop.marksAction('draw', false));
  draw();
}

/** The same where no program may lay its windows over others: the system's own companion draws there, if the person has it. */
export async function showMarksByCompositor(
  life: Life,
  kind: 'window' | 'screen',
  { desktop, marks, shareId, stop }: Omit<MarksOnScreenNeeds, 'page'>,
): Promise<void> {
  // Names this one showing of marks. It goes along with each paint and the end, and commands under
  // another lease are ignored.
  const lease = crypto.randomUUID();
  const pen = marks.openPen(() => shareId);

  // Keeps the newest strokes: of 101, the first is left out. Colours are worked out from the
  // authors of those that remain.
  function paint(): void {
    const shown = marks.on(shareId).slice(-MOST_STROKES);
    const colours = colourAuthors(shown.map(({ author }) => author.key));
    desktop.compositorMarksPaint(
      lease,
      shown.map(({ points, alpha, author }) => ({ points, alpha, color: colours.get(author.key) })),
    );
  }

  // The companion sends a line when it is complete, so begin, moves and end follow at once. An
  // empty list, which is also what unreadable points become, draws nothing; a single point is a
  // begin and an end.
  function drawLine([first, ...others]: readonly SharePoint[]): void {
    if (!first) return;
    pen.begin(first);
    for (const point of others) pen.move(point);
    pen.end();
  }

  // Set before the desktop is asked, so the lease is also ended when the answer is no or the life
  // closes during the wait.
  life.onClose(() => desktop.compositorMarksEnd(lease));
  life.onClose(
    desktop.onCompositorMark((from, command) => {
      if (from !== lease) return;
      if (command.op === 'stop') stop();
      else if (command.op === 'clear') marks.wipe(shareId);
      else drawLine(readPoints(command.points));
    }),
  );
  // the desktop has said why
  const isThere = await desktop.compositorMarksBegin(lease, kind).catch(() => false);
  // The life may have ended while the desktop was answering. Going on would leave a listener for
  // changes behind.
  if (!isThere || !life.current()) return void life.close();
  life.onClose(marks.onChange(paint));
  paint();
}

/**
 * Shares of the width or height, with both edges included. NaN fails, as it compares false with
 * everything.
 */
const isPart = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1;

/**
 * One bad point discards the whole line, since leaving it out would join its neighbours by a
 * stroke nobody drew.
 */
const readPoints = (value: unknown): readonly SharePoint[] =>
  Array.isArray(value) && value.every((point) => isRecord(point) && isPart(point.x) && isPart(point.y)) ? value : [];
