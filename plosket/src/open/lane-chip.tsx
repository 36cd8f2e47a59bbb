import { LANES, laneOfRelays } from '../../../lib/room/links/relay-lanes.ts';

export const READERS = 'Only people in this board can read the cards.';

/** How public the relays are on which a board travels. No circle of friends runs relays for boards yet. Null for a board without relays. */
export function laneOfBoard(relays: readonly string[]): (typeof LANES)[keyof typeof LANES] | null {
  const lane = laneOfRelays(relays, []);
  return lane && LANES[lane];
}

type LaneChipProps = { readonly relays: readonly string[]; open(): void };

/** Beside how the board is saved. */
export function LaneChip({ relays, open }: LaneChipProps) {
  const lane = laneOfBoard(relays);
  if (!lane) return null;
  const { glyph, label, meaning } = lane;
  return (
    <button
      class="link-button lane-chip"
      type="button"
      aria-label={`Lane: ${label}`}
      title={`${READERS} ${meaning}`}
      onClick={open}
    >
      {glyph} {label}
    </button>
  );
}
