import { render } from 'preact';
import { every, nowSeconds } from '../../../lib/flow/clock.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import type { OpenRoom } from '../open/open-room.ts';
import { callDuration } from './call-words.ts';
import type { RoomCall } from './room-call.ts';

/** The call that this device is on waits below the list of rooms, while its own room is not on screen. */
export function showDock(room: OpenRoom, call: RoomCall, dock: HTMLElement): void {
  const { stage, clock } = room.page;
  let isShown = false;
  let isDrawn = false;
  let stopTicking = () => {};

  function draw(): void {
    const { own } = call;
    const isWaiting = own !== null && !isShown;
    // another room's call may wait there
    if (!isWaiting && !isDrawn) return;
    if (isWaiting !== isDrawn) {
      stopTicking();
      if (isWaiting) stopTicking = every(clock, 1000, draw);
      isDrawn = isWaiting;
      dock.hidden = !isWaiting;
    }
    render(
      isWaiting && (
        <Dock
          title={room.title}
          time={callDuration(own.since, nowSeconds(clock))}
          micOn={own.tracks.isOn('mic')}
          toggleMic={call.toggleMic}
          back={() => stage.show(room)}
          leave={call.leave}
        />
      ),
      dock,
    );
  }

  stage.whileShown(room, (shown) => {
    isShown = true;
    draw();
    shown.onClose(() => {
      isShown = false;
      draw();
    });
  });
  room.onClose(call.onChange(draw));
}

type DockProps = {
  readonly title: string;
  readonly time: string;
  readonly micOn: boolean;
  toggleMic(): void;
  back(): void;
  leave(): void;
};

const Dock = ({ title, time, micOn, toggleMic, back, leave }: DockProps) => (
  <>
    <h3 id="callDockText">On a call in {title}</h3>
    <p id="callDockTime" class="hint">
      {time}
    </p>
    <div class="dock-buttons">
      <button
        id="callDockMic"
        class="call-button"
        type="button"
        data-on={micOn}
        aria-pressed={micOn}
        aria-label="Microphone"
        onClick={toggleMic}
      >
        <Icon name={micOn ? 'mic' : 'micOff'} />
      </button>
      <button id="callDockBack" type="button" aria-label={`Return to the call in ${title}`} onClick={back}>
        Return
      </button>
      <button id="callDockLeave" class="call-button danger" type="button" aria-label="Leave call" onClick={leave}>
        <Icon name="hangup" />
      </button>
    </div>
  </>
);
