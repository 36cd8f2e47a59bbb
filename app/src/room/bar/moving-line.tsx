import { render } from 'preact';
import type { MoveProgress, RoomMove } from '../../home-node/move/move-room.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** Tells above the composer how far the room is on its way to the person's node. */
export function showMovingLine(
  room: OpenRoom,
  element: HTMLElement,
  move: Pick<RoomMove, 'progress' | 'onChange'>,
): void {
  room.page.stage.whileShown(room, (shown) => {
    const draw = () => render(move.progress?.host && <MovingLine {...move.progress} />, element);
    shown.onClose(move.onChange(draw));
    shown.onClose(() => render(null, element));
    draw();
  });
}

const MovingLine = ({ host, copied }: MoveProgress) => (
  <div class="moving">
    <p role="status">
      {copied ? 'Copying this device’s retained room history to your node…' : `Preparing ${host} for this room…`}
    </p>
    {copied && (
      <span class="hint">
        {copied.done} of {copied.all}
      </span>
    )}
    <progress aria-label="Moving this room" value={copied?.done} max={Math.max(1, copied?.all ?? 1)} />
  </div>
);
