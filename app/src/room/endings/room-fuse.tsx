/*
 * Draws the countdown of a room that destroys itself and removes it when the room leaves the
 * screen. Each tick that useNow passes on makes RoomFuse work out the stage, the share of time
 * left and the words anew from the room's end.
 */
import { render } from 'preact';
import { useRef } from 'preact/hooks';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { type EndStage, lifetimeOf, partsOf, type RoomEnding, roomCountdown, twoDigits } from './countdown.ts';
import { destructStageNotice } from './end-texts.ts';
import { useNow } from './use-now.ts';

/** Above a room that destroys itself, a line burns down for as long as the room is on screen. */
export function showRoomFuse(room: OpenRoom, element: HTMLElement, ending: RoomEnding): void {
  const { stage, seconds } = room.page;
  stage.whileShown(room, (shown) => {
    render(<RoomFuse ending={ending} seconds={seconds} />, element);
    shown.onClose(() => render(null, element));
  });
}

/**
 * A stage without an entry gets neither words nor clock, just the burning line.
 */
const HINTS: Readonly<Partial<Record<EndStage, string>>> = {
  red: 'Save anything you want to keep',
  final: 'Final seconds · save anything you need now',
  gone: 'Removing the room…',
};

/** When nobody knows how long the room has lasted. */
const LIFETIME_SECONDS = 24 * 60 * 60;

function RoomFuse({ ending, seconds }: { readonly ending: RoomEnding; readonly seconds: SecondHand }) {
  const now = useNow(seconds);
  const left = ending.endsAt - now;
  const { stage } = roomCountdown(ending, now);
  // Kept between 0 and 1. Without a known lifetime a day counts as full, so six hours left give
  // 0.25, and two days left still give 1.
  const remaining = Math.min(1, Math.max(0, left / (lifetimeOf(ending) ?? LIFETIME_SECONDS)));
  /** Whoever comes in hears from the room's bar how long it has left. */
  const told = useRef<{ readonly stage: EndStage; readonly notice: string | null }>({ stage, notice: null });
  // The notice is fixed when the stage changes. Built anew on each draw, its seconds would change
  // and the live region could be read out again and again.
  if (told.current.stage !== stage) told.current = { stage, notice: destructStageNotice(stage, left) };
  const hint = HINTS[stage];
  return (
    <div id="roomFuse" data-stage={stage} style={{ '--fuse-remaining': remaining }}>
      {hint && (
        <div class="fuse-words">
          <p>
            Room self-destruct <strong id="roomFuseClock">{clockText(left)}</strong>
          </p>
          <p id="roomFuseHint">{hint}</p>
        </div>
      )}
      <div id="roomFuseBurn" />
      <p id="fuseAnnounce" class="for-ears" aria-live="polite">
        {told.current.notice}
      </p>
    </div>
  );
}

/** Such as "00:04:30". */
function clockText(secondsLeft: number): string {
  const { days, hours, minutes, seconds } = partsOf(secondsLeft);
  return `${days > 0 ? `${days}d ` : ''}${[hours, minutes, seconds].map(twoDigits).join(':')}`;
}
