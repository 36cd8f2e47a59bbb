import { render } from 'preact';
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../lib/ui/room-avatar.tsx';
import type { CallPicture, CallTile } from './call-tiles.ts';
import { CallMenu, type CallMenuNeeds } from './devices/call-menu.tsx';

export type CallView = {
  readonly tiles: readonly CallTile[];
  /** With whom the person is on the call. */
  readonly who: string;
  readonly micOn: boolean;
  readonly cameraOn: boolean;
  /** Where this person speaks and hears, when they are on the call with several devices. */
  readonly elsewhere: string | null;
  readonly soundIsHere: boolean;
  /** Why a device did not start. */
  readonly problem: string | null;
  /** Without which somebody is not reached. */
  readonly missing: string | null;
  readonly menu: CallMenuNeeds;
  /** With which letters turn the microphone and the camera on and off. */
  readonly commandKey: string;
};

export type CallViewActions = {
  toggleMic(): void;
  toggleCamera(): void;
  leave(): void;
  takeSound(): void;
};

/** Null when this device is on no call. */
export function drawCall(pane: HTMLElement, view: (CallView & CallViewActions) | null): void {
  pane.hidden = view === null;
  render(view && <Call {...view} />, pane);
}

function Call({ tiles, who, problem, missing, elsewhere, soundIsHere, takeSound, ...bar }: CallView & CallViewActions) {
  const columns = Math.ceil(Math.sqrt(tiles.length));
  return (
    <>
      <h2 class="for-ears">Call</h2>
      <div id="whoIsHere">
        <div
          id="room"
          data-tiles={tiles.filter(({ pictures }) => pictures.length > 0).length}
          style={{ '--columns': columns, '--rows': Math.ceil(tiles.length / columns) }}
        >
          {tiles.map((tile) => (
            <Tile key={tile.participant} {...tile} />
          ))}
        </div>
      </div>
      <div class="call-notes">
        {problem && (
          <p class="notice" role="alert">
            {problem}
          </p>
        )}
        {missing && (
          <p class="notice" role="status">
            {missing}
          </p>
        )}
        {elsewhere && (
          <p>
            {elsewhere}{' '}
            {!soundIsHere && (
              <button id="listenHere" class="link-button" type="button" onClick={takeSound}>
                Play sound here
              </button>
            )}
          </p>
        )}
      </div>
      <div id="deviceControls" role="toolbar" aria-label="Call controls">
        <p id="callWho">{who}</p>
        <Controls {...bar} />
      </div>
    </>
  );
}

type ControlsProps = Pick<CallView, 'micOn' | 'cameraOn' | 'menu' | 'commandKey'> &
  Pick<CallViewActions, 'toggleMic' | 'toggleCamera' | 'leave'>;

const Controls = ({ micOn, cameraOn, menu, commandKey, toggleMic, toggleCamera, leave }: ControlsProps) => (
  <>
    <Toggle
      id="toggleMic"
      name="Microphone"
      keys={`${commandKey}+D`}
      icon={micOn ? 'mic' : 'micOff'}
      isOn={micOn}
      press={toggleMic}
    />
    <Toggle
      id="toggleCamera"
      name="Camera"
      keys={`${commandKey}+E`}
      icon={cameraOn ? 'video' : 'videoOff'}
      isOn={cameraOn}
      press={toggleCamera}
    />
    <button id="leaveCall" class="call-button danger" type="button" onClick={leave}>
      <Icon name="hangup" />
      <span>Leave call</span>
    </button>
    <CallMenu {...menu} />
  </>
);

type ToggleProps = {
  readonly id: string;
  readonly name: string;
  readonly keys: string;
  readonly icon: IconName;
  readonly isOn: boolean;
  press(): void;
};

const Toggle = ({ id, name, keys, icon, isOn, press }: ToggleProps) => (
  <button
    id={id}
    class="call-button"
    type="button"
    title={`${name} (${keys})`}
    data-on={isOn}
    aria-pressed={isOn}
    onClick={press}
  >
    <Icon name={icon} />
    <span>{name}</span>
  </button>
);

const Tile = ({ participant, name, isSelf, isMuted, note, pictures }: CallTile) => (
  <article class="participant onCall" data-participant={participant} data-self={isSelf} data-name={name}>
    {pictures.length === 0 && <RoomAvatar roomId={participant} title={name} />}
    {pictures.map((picture) => (
      <Picture key={picture.track.id} {...picture} />
    ))}
    <h3>
      <span class="name" dir="auto">
        {isSelf ? 'You' : name}
      </span>
      {note && <span> · {note}</span>}
      {isMuted && (
        <>
          <Icon name="micOff" />
          <span class="for-ears">muted</span>
        </>
      )}
    </h3>
  </article>
);

const Picture = ({ track, isScreen, isOwn }: CallPicture) => (
  <div class="media" data-screen={isScreen} data-own={isOwn}>
    <video
      ref={(video) => {
        if (!video || video.srcObject) return;
        video.srcObject = new MediaStream([track]);
        video.play().catch(() => {}); // it is gone already
      }}
      muted
      playsInline
    />
  </div>
);
