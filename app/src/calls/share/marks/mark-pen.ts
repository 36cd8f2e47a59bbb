import { MOST_POINTS, type SharePoint } from '../../../../../lib/calls/signals/share-annotation.ts';
import type { Clock } from '../../../../../lib/flow/clock.ts';

/** Draws one line after the other. Others see it grow: it goes out in pieces, each from where the one before ended. */
export type MarkPen = {
  begin(point: SharePoint): void;
  move(point: SharePoint): void;
  end(): void;
};

export type MarkPenNeeds = {
  readonly clock: Clock;
  /** How long a piece waits for the next points. */
  pieceMs(): number;
  send(points: readonly SharePoint[]): void;
  /** Told what has not gone out yet. */
  drawn(points: readonly SharePoint[]): void;
};

/** Hands tremble: of the picture's width or height. */
const SMALLEST_STEP = 0.002;

export function createMarkPen({ clock, pieceMs, send, drawn }: MarkPenNeeds): MarkPen {
  let piece: readonly SharePoint[] = [];
  let sentAt = Number.NEGATIVE_INFINITY;

  function sendPiece(): void {
    if (piece.length < 2) return;
    const points = piece;
    piece = points.slice(-1);
    sentAt = clock.steadyMs();
    send(points);
  }

  return {
    begin(point) {
      piece = [point];
      sentAt = Number.NEGATIVE_INFINITY;
    },
    move(point) {
      const last = piece.at(-1);
      if (!last || Math.hypot(point.x - last.x, point.y - last.y) <= SMALLEST_STEP) return;
      piece = [...piece, point];
      if (piece.length === MOST_POINTS || clock.steadyMs() >= sentAt + pieceMs()) sendPiece();
      drawn(piece);
    },
    end() {
      sendPiece();
      piece = [];
      drawn(piece);
    },
  };
}
