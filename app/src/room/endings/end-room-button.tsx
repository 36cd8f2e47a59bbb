import { Icon } from '../../../../lib/ui/icons.tsx';
import type { EndRoom } from './end-room.tsx';

type EndRoomButtonsProps = {
  readonly ending: EndRoom;
  /** What was said in the room is deleted when it ends. */
  readonly destruct: boolean;
  /** The room is about to end. */
  confirmed(): void;
};

/** They stand below the people: above them they would be what one sees first of a room. */
export const EndRoomButtons = ({ ending, destruct, confirmed }: EndRoomButtonsProps) => (
  <section id="infoDanger">
    <button
      id="endRoom"
      class="row danger"
      type="button"
      aria-describedby="endRoomNote"
      onClick={() => void ending.endRoom(confirmed)}
    >
      <span class="row-icon">
        <Icon name="people" />
      </span>
      <span class="row-title">End room for everyone…</span>
    </button>
    <button
      id="selfDestructNow"
      class="row danger"
      type="button"
      onClick={() => void ending.selfDestructNow(confirmed)}
    >
      <span class="row-icon">
        <Icon name="fuse" />
      </span>
      <span class="row-title">Self-destruct now…</span>
    </button>
    <p id="endRoomNote" class="hint">
      Ending takes everyone out and stops every invite link working.
      {!destruct && ' People keep what they already received.'}
    </p>
  </section>
);
