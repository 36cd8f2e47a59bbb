import { render } from 'preact';
import { every, nowSeconds } from '../../../lib/flow/clock.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import type { OpenRoom } from '../open/open-room.ts';
import { whileInSight } from '../open/out-of-sight.ts';
import type { CallPeople } from './call-people.ts';
import { callDuration } from './call-words.ts';
import type { CallRecording } from './recording/record-call.ts';
import type { RecordingNotices } from './recording/recording-notices.ts';
import { elapsedText } from './recording/recording-words.ts';
import type { RoomCall } from './room-call.ts';
import { SmallPictures } from './stage/small-pictures.tsx';

export type DockNeeds = {
  readonly dock: HTMLElement;
  readonly people: CallPeople;
  readonly recording: CallRecording;
  readonly notices: RecordingNotices;
  /** Leads from the settings, people or boards to the rooms. */
  showChats(): void;
};

/** More would leave no room for the list above. */
const MOST_SEEN = 6;

/** The call that this device is on waits below the list of rooms, while its own room is not in sight. */
export function showDock(room: OpenRoom, call: RoomCall, needs: DockNeeds): void {
  const { dock, people, recording, notices, showChats } = needs;
  const { stage, clock } = room.page;
  let isInSight = false;
  let isDrawn = false;
  let isFolded = false;
  let stopTicking = () => {};

  function draw(): void {
    const { own } = call;
    const isWaiting = own !== null && !isInSight;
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
          recorded={recording.running ? elapsedText(recording.running.elapsedMs) : (notices.current?.who ?? null)}
          people={isFolded ? null : people}
          micOn={own.tracks.isOn('mic')}
          fold={() => {
            isFolded = !isFolded;
            draw();
          }}
          toggleMic={call.toggleMic}
          back={() => {
            stage.show(room);
            showChats();
          }}
          leave={call.leave}
        />
      ),
      dock,
    );
  }

  whileInSight(room, (inSight) => {
    isInSight = true;
    draw();
    inSight.onClose(() => {
      isInSight = false;
      draw();
    });
  });
  room.onClose(people.onChange(draw));
}

type DockProps = {
  readonly title: string;
  readonly time: string;
  /** How long this device has recorded, or who else does. Null while nobody does. */
  readonly recorded: string | null;
  readonly micOn: boolean;
  /** Null while the pictures are folded away. */
  readonly people: CallPeople | null;
  fold(): void;
  toggleMic(): void;
  back(): void;
  leave(): void;
};

const Dock = ({ title, time, recorded, people, micOn, fold, toggleMic, back, leave }: DockProps) => (
  <>
    <h3 id="callDockText">
      On a call in <bdi>{title}</bdi>
    </h3>
    <p id="callDockTime" class="hint">
      {time}
    </p>
    <button
      id="callGalleryCollapse"
      class="icon-button"
      type="button"
      aria-expanded={people !== null}
      aria-label={people ? 'Hide the gallery' : 'Show the gallery'}
      onClick={fold}
    >
      <Icon name="chevron" />
    </button>
    {recorded && (
      <p id="callDockRecordingElapsed">
        <Icon name="record" />
        {recorded}
      </p>
    )}
    {people && <SmallPictures tiles={people.tiles().slice(0, MOST_SEEN)} screens={people.screens()} />}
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
