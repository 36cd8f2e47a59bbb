import { Icon } from '../../../../lib/ui/icons.tsx';

/** Stands below the people: above them it would be what one sees first of a room. */
export const EndRoomButton = ({ endRoom }: { readonly endRoom: () => void }) => (
  <section id="infoDanger">
    <button id="endRoom" class="row danger" type="button" aria-describedby="endRoomNote" onClick={endRoom}>
      <span class="row-icon">
        <Icon name="people" />
      </span>
      <span class="row-title">End room for everyone…</span>
    </button>
    <p id="endRoomNote" class="hint">
      Ending takes everyone out and stops every invite link working. People keep what they already received.
    </p>
  </section>
);
