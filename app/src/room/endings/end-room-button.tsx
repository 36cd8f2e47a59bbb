import { Icon } from '../../../../lib/ui/icons.tsx';

export type EndRoomButtonsProps = {
  /** What was said in the room is deleted when it ends. */
  readonly destruct: boolean;
  readonly endRoom: () => void;
  readonly selfDestructNow: () => void;
};

/** They stand below the people: above them they would be what one sees first of a room. */
export const EndRoomButtons = ({ destruct, endRoom, selfDestructNow }: EndRoomButtonsProps) => (
  <section id="infoDanger">
    <button id="endRoom" class="row danger" type="button" aria-describedby="endRoomNote" onClick={endRoom}>
      <span class="row-icon">
        <Icon name="people" />
      </span>
      <span class="row-title">End room for everyone…</span>
    </button>
    <button id="selfDestructNow" class="row danger" type="button" onClick={selfDestructNow}>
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
