import { render } from 'preact';
import { AgentsConsent } from './agents/consent.tsx';
import type { AgentHearing } from './agents/hearing.ts';
import { type CallBar, type CallBarActions, CallControls } from './area/call-bar.tsx';
import { type CallChatBar, ChatBar } from './area/call-chat-bar.tsx';
import { ChatDivider, type ChatDividerProps } from './area/chat-divider.tsx';
import type { CallTile, SharedScreen } from './call-tiles.ts';
import type { CameraEffects } from './camera/camera-effects.ts';
import { HiddenNotice } from './devices/hidden-notice.tsx';
import { ShareLine, type ShareLineProps } from './share/protected/share-line.tsx';
import { SmallPictures } from './stage/small-pictures.tsx';
import { Stage, type StageActions, type StageView } from './stage/stage-view.tsx';
import { type ViewBar, type ViewBarActions, ViewChoice } from './stage/view-bar.tsx';

export type CallScreen = {
  readonly tiles: readonly CallTile[];
  readonly screens: readonly SharedScreen[];
  /** Null while nobody shows anything. */
  readonly stage: (Pick<StageView, 'staged'> & StageActions) | null;
  /** Null while they stand in the room's bar. */
  readonly views: (ViewBar & ViewBarActions) | null;
  readonly bar: CallBar & CallBarActions;
  /** Null unless a chat stands beside the call. */
  readonly divider: ChatDividerProps | null;
  readonly notes: CallNotes;
};

export type CallNotes = {
  readonly hearing: AgentHearing;
  /** Where this person speaks and hears, when they are on the call with several devices. */
  readonly elsewhere: string | null;
  readonly soundIsHere: boolean;
  /** Why a device did not start. */
  readonly problem: string | null;
  /** Without which somebody is not reached. */
  readonly missing: string | null;
  readonly camera: CameraEffects;
  /** Why others see nothing of one's own shared screen. */
  readonly cover: string | null;
  /** Null unless this person shares their screen, and can hide parts of it. */
  readonly shareLine: Omit<ShareLineProps, 'cover'> | null;
  /** What one's own shared screen lacks. */
  readonly share: string | null;
  takeSound(): void;
  /** Null unless the browser waits for a press before it plays anything. */
  readonly resumeSound: (() => void) | null;
};

/** Null when this device is on no call. */
export function drawCall(pane: HTMLElement, view: CallScreen | null): void {
  pane.hidden = view === null;
  render(
    view && (
      <>
        <h2 class="for-ears">Call</h2>
        {view.views && (
          <div class="callView">
            <ViewChoice {...view.views} />
          </div>
        )}
        <div id="whoIsHere">
          {view.stage ? (
            <Stage tiles={view.tiles} screens={view.screens} {...view.stage} />
          ) : (
            <SmallPictures tiles={view.tiles} screens={view.screens} />
          )}
        </div>
        <Notes {...view.notes} />
        <CallControls {...view.bar} />
        {view.divider && <ChatDivider {...view.divider} />}
      </>
    ),
    pane,
  );
}

/** Where the chat is as large as the room, in place of the call. */
export function drawChatBar(pane: HTMLElement, bar: CallChatBar): void {
  pane.hidden = false;
  render(<ChatBar {...bar} />, pane);
}

/** In the room's bar, where there is room for them. */
export const drawViewChoice = (host: HTMLElement, views: (ViewBar & ViewBarActions) | null): void =>
  render(views && <ViewChoice {...views} />, host);

const Notes = ({
  hearing,
  problem,
  missing,
  camera,
  cover,
  shareLine,
  share,
  elsewhere,
  soundIsHere,
  takeSound,
  resumeSound,
}: CallNotes) => (
  <div class="call-notes">
    <AgentsConsent hearing={hearing} />
    {resumeSound && (
      <p class="notice" role="alert">
        Your browser has paused the sound.{' '}
        <button id="autoplayBanner" class="link-button" type="button" onClick={resumeSound}>
          Tap to hear everyone.
        </button>
      </p>
    )}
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
    <HiddenNotice camera={camera} />
    {shareLine && <ShareLine cover={cover} {...shareLine} />}
    {cover && !shareLine && (
      <p id="redactionNote" class="notice" role="status">
        {cover}
      </p>
    )}
    {share && (
      <p id="screenAudioNote" class="hint">
        {share}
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
);
