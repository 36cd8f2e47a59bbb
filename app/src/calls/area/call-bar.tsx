/*
 * Draws the toolbar of a call from plain values and reports each press through the actions it is
 * given; it keeps no state of its own. Null in `isSharing`, `chat` or `isFullScreen` leaves that
 * button out, while false shows it as off. Key presses bubble up to the toolbar, where `moveInBar`
 * moves the focus among the buttons that are there at that moment.
 */
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { CallMenu, type CallMenuNeeds } from '../devices/call-menu.tsx';
import type { SpeakingLine } from '../stage/speaking-line.ts';
import { badgeText, chatToggleName, type Unread } from './chat-unread.ts';

export type CallBar = {
  /**
   * Only the text is needed; it is shown and repeated as the title, so a line cut short can still
   * be read.
   */
  readonly speaking: Pick<SpeakingLine, 'text'>;
  /**
   * Whether the microphone is on now. It picks the icon and the pressed state, so a press shows
   * only once the caller passes a new value.
   */
  readonly micOn: boolean;
  readonly cameraOn: boolean;
  /** Null where no screen can be shared, as on a phone. */
  readonly isSharing: boolean | null;
  /** Why this person can turn nothing on, or null. */
  readonly heldBack: string | null;
  /**
   * Handed on to `CallMenu` as it is.
   */
  readonly menu: CallMenuNeeds;
  /** With which letters turn the microphone and the camera on and off. */
  readonly commandKey: string;
  /** Null where the chat stands below the call. */
  readonly chat: { readonly isOpen: boolean; readonly unread: Unread } | null;
  /** Null where nothing can fill the screen. */
  readonly isFullScreen: boolean | null;
};

/**
 * None of these takes a value: the caller knows the present state and turns it round.
 */
export type CallBarActions = {
  toggleMic(): void;
  toggleCamera(): void;
  toggleScreen(): void;
  leave(): void;
  toggleChat(): void;
  toggleFullScreen(): void;
};

/** Who speaks, and what one can do. */
export function CallControls({
  speaking,
  micOn,
  cameraOn,
  isSharing,
  heldBack,
  commandKey,
  menu,
  chat,
  isFullScreen,
  ...actions
}: CallBar & CallBarActions) {
  // `actions` holds whatever props were not named above, so a new field of `CallBar` has to be
  // named there or it ends up among them.
  return (
    <div id="deviceControls" role="toolbar" aria-label="Call controls" onKeyDown={moveInBar}>
      <p id="speakingNow" title={speaking.text}>
        {speaking.text}
      </p>
      <Toggle
        id="toggleMic"
        name="Microphone"
        keys={`${commandKey}+D`}
        icon={micOn ? 'mic' : 'micOff'}
        isOn={micOn}
        heldBack={heldBack}
        press={actions.toggleMic}
      />
      <Toggle
        id="toggleCamera"
        name="Camera"
        keys={`${commandKey}+E`}
        icon={cameraOn ? 'video' : 'videoOff'}
        isOn={cameraOn}
        heldBack={heldBack}
        press={actions.toggleCamera}
      />
      {isSharing !== null && (
        <button
          id="toggleScreen"
          class="call-button"
          type="button"
          aria-label={isSharing ? 'Stop screen sharing' : 'Screen share'}
          title={isSharing ? 'Stop sharing your screen' : (heldBack ?? 'Share your screen')}
          aria-disabled={heldBack !== null}
          data-sharing={isSharing}
          aria-pressed={isSharing}
          onClick={actions.toggleScreen}
        >
          <Icon name="screen" />
          <span>{isSharing ? 'Stop' : 'Share'}</span>
        </button>
      )}
      <button id="leaveCall" class="call-button danger" type="button" onClick={actions.leave}>
        <Icon name="hangup" />
        <span>Leave call</span>
      </button>
      <div class="callBarEnd">
        {chat && <ChatToggle {...chat} press={actions.toggleChat} />}
        <CallMenu {...menu} />
        {isFullScreen !== null && (
          <button
            id="callFullscreen"
            class="call-button"
            type="button"
            aria-pressed={isFullScreen}
            title={isFullScreen ? 'Leave full screen (Escape)' : 'Full screen'}
            onClick={actions.toggleFullScreen}
          >
            <Icon name={isFullScreen ? 'leaveFullScreen' : 'fullScreen'} />
            <span>{isFullScreen ? 'Exit' : 'Full screen'}</span>
          </button>
        )}
      </div>
    </div>
  );
}

type ToggleProps = {
  readonly id: string;
  readonly name: string;
  readonly keys: string;
  readonly icon: IconName;
  readonly isOn: boolean;
  /**
   * A reason here replaces the name and keys in the title, and marks the button as disabled.
   */
  readonly heldBack: string | null;
  press(): void;
};

/**
 * `aria-disabled` alone does not stop clicks or focus. The button stays within reach of the
 * keyboard, its title can give the reason, and `press` is still called while `heldBack` is set.
 */
const Toggle = ({ id, name, keys, icon, isOn, heldBack, press }: ToggleProps) => (
  <button
    id={id}
    class="call-button"
    type="button"
    title={heldBack ?? `${name} (${keys})`}
    aria-disabled={heldBack !== null}
    data-on={isOn}
    aria-pressed={isOn}
    onClick={press}
  >
    <Icon name={icon} />
    <span>{name}</span>
  </button>
);

/**
 * Without the null, since the button is drawn only where there is a chat to toggle.
 */
type ChatToggleProps = NonNullable<CallBar['chat']> & { press(): void };

/**
 * People and agents are counted in separate badges, each left out at zero. The `aria-label` takes
 * the place of the visible text for screen readers, so `chatToggleName` is given the unread counts
 * too.
 */
const ChatToggle = ({ isOpen, unread, press }: ChatToggleProps) => (
  <button
    id="callChatToggle"
    class="call-button"
    type="button"
    aria-expanded={isOpen}
    aria-controls="chatLog"
    aria-label={chatToggleName(isOpen, unread)}
    title={isOpen ? 'Hide chat' : 'Open chat'}
    onClick={press}
  >
    <Icon name="chat" />
    <span>{isOpen ? 'Chat' : 'Open chat'}</span>
    {unread.people > 0 && <span class="badge">{badgeText(unread.people)}</span>}
    {unread.agents > 0 && <span class="badge quiet">{badgeText(unread.agents)}</span>}
  </button>
);

/** The arrow keys go from one button to the next, and around. */
function moveInBar(event: KeyboardEvent): void {
  // Leaves combinations such as Alt and the left arrow to the browser. Shift is not looked at.
  if (event.altKey || event.ctrlKey || event.metaKey) return;
  const bar = event.currentTarget as HTMLElement;
  // Takes buttons directly in the bar or directly in its end group, in document order. Those
  // nested deeper are passed over, and so are disabled ones, but not those that are merely
  // `aria-disabled`.
  const buttons = [...bar.querySelectorAll<HTMLButtonElement>(':scope > button, .callBarEnd > button')].filter(
    ({ disabled }) => !disabled,
  );
  // Gives -1 when the key was pressed in something else inside the bar, and the key is then left
  // alone.
  const index = buttons.indexOf(event.target as HTMLButtonElement);
  // With five buttons, right from the last gives (4 + 1) % 5 = 0, the first. Left from the first
  // gives -1, which `at` counts from the end, so it reaches the last, just as End does.
  const targets: Readonly<Record<string, number>> = {
    ArrowRight: (index + 1) % buttons.length,
    ArrowLeft: index - 1,
    Home: 0,
    End: -1,
  };
  const target = targets[event.key];
  // Compared with undefined because 0 is a valid target. An empty bar also stops here, as its
  // index is -1.
  if (index < 0 || target === undefined) return;
  // Only for keys that move the focus, so that they do not scroll the page as well.
  event.preventDefault();
  buttons.at(target)?.focus();
}
