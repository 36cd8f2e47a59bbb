import { useState } from 'preact/hooks';
import type { Capture } from '../../../../lib/chat/control-message.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RecordableScreen } from './recorded-call.ts';
import { recordingType } from './recording-types.ts';

export type RecordingChoice = {
  readonly capture: Capture;
  /** The one to be recorded, where it is one. */
  readonly screen: RecordableScreen | null;
};

export type RecordingSheetNeeds = {
  readonly clock: Clock;
  /** Of the room. */
  readonly title: string;
  /** It destroys itself. */
  readonly destructs: boolean;
  /** The recording before would go. */
  readonly replaces: boolean;
  /** As there are now. */
  screens(): readonly RecordableScreen[];
  /** Whose video cannot be in it. */
  leftOut(): readonly string[];
};

const CHOICES: readonly (readonly [capture: Capture, label: string])[] = [
  ['audio', 'Audio only'],
  ['gallery', 'Gallery and audio'],
  ['speaker', 'Speaker and audio'],
  ['screen-camera', 'Screen share with camera and audio'],
];
const LOOK_MS = 1000;

const TOLD =
  'Everybody in the room is told who is recording and what you choose below. Late joiners are told before joining. The notice remains visible while paused. The authorised voices you hear and your own microphone are included. The recording stays on this device until you choose to save or share it. Browser file-size limits may stop it earlier.';
const DESTRUCTS =
  ' Recording creates retained history of this temporary meeting. Room destruction discards unsaved local recordings, but cannot delete copies somebody has already saved or shared.';
const REPLACES =
  ' Starting this recording replaces the previous local clip. Save or share that clip first if you want to keep it.';
const VIDEO =
  'Video is composed locally at 720p, 15 frames per second. Only the selected layout is captured. Pausing removes that interval from the saved file. Video recording pauses when this app is hidden; return and press Resume.';

/** Asks what to record. Null when the person does not want to. Throws where the engine cannot record at all. */
export function askWhatToRecord(room: OpenRoom, needs: RecordingSheetNeeds): Promise<RecordingChoice | null> {
  const { document } = room.page.window;
  const canRecord = {
    audio: recordingType('audio') !== null,
    video: recordingType('video') !== null && 'captureStream' in HTMLCanvasElement.prototype,
  };
  if (!canRecord.audio && !canRecord.video) throw new Error('This browser cannot record call audio or video.');
  return new Promise((resolve) => {
    openSheet(document, {
      id: 'recordingDialog',
      label: 'recordingTitle',
      life: room,
      focus: ':checked',
      view(sheet) {
        sheet.onClose(() => resolve(null));
        sheet.onClose(every(needs.clock, LOOK_MS, sheet.redraw));
        const choose = (choice: RecordingChoice) => {
          resolve(choice);
          sheet.close();
        };
        return () => (
          <RecordingChoices
            canRecord={canRecord}
            choose={choose}
            close={sheet.close}
            title={needs.title}
            text={`${TOLD}${needs.destructs ? DESTRUCTS : ''}${needs.replaces ? REPLACES : ''}`}
            screens={needs.screens()}
            leftOut={needs.leftOut()}
          />
        );
      },
    });
  });
}

type RecordingChoicesProps = {
  readonly title: string;
  readonly text: string;
  readonly canRecord: { readonly audio: boolean; readonly video: boolean };
  readonly screens: readonly RecordableScreen[];
  readonly leftOut: readonly string[];
  choose(choice: RecordingChoice): void;
  close(): void;
};

function RecordingChoices({ title, text, canRecord, screens, leftOut, choose, close }: RecordingChoicesProps) {
  const [capture, setCapture] = useState<Capture>(canRecord.audio ? 'audio' : 'gallery');
  const [chosen, setChosen] = useState<RecordableScreen | null>(null);
  const screen = chosen ?? screens[0] ?? null;
  const isThere = screens.some(({ id }) => id === screen?.id);

  function whyNot(each: Capture): string | null {
    if (!canRecord[each === 'audio' ? 'audio' : 'video']) return 'unavailable in this browser';
    return each === 'screen-camera' && screens.length === 0 ? 'no eligible screen share' : null;
  }

  const sharing = capture === 'screen-camera';
  return (
    <SheetPage
      id="recordingTitle"
      title={`Record the call in ${title || 'this room'}?`}
      buttons={
        <>
          <button type="button" onClick={close}>
            Cancel
          </button>
          <button
            class="primary"
            type="button"
            disabled={sharing && !isThere}
            onClick={() => choose({ capture, screen: sharing ? screen : null })}
          >
            Start recording
          </button>
        </>
      }
    >
      <p class="question">{text}</p>
      <fieldset id="recordingChoices" class="rows">
        <legend class="for-ears">What to record</legend>
        {CHOICES.map(([each, label]) => {
          const reason = whyNot(each);
          return (
            <label key={each} class="choice">
              <input
                type="radio"
                name="recording-layout"
                value={each}
                checked={capture === each}
                disabled={reason !== null}
                onChange={() => setCapture(each)}
              />
              {label}
              {reason && ` — ${reason}`}
            </label>
          );
        })}
      </fieldset>
      {sharing && (
        <div class="field">
          <label for="recordingShareSource">Whose screen</label>
          <select
            id="recordingShareSource"
            value={screen?.id}
            onChange={({ currentTarget }) => setChosen(screens.find(({ id }) => id === currentTarget.value) ?? screen)}
          >
            {screen && !isThere && <option value={screen.id}>{screen.label} — unavailable</option>}
            {screens.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
          </select>
        </div>
      )}
      {capture !== 'audio' && (
        <p class="hint">
          {VIDEO}
          {leftOut.length > 0 &&
            ` Video excluded for older clients: ${leftOut.join(', ')}. They appear by name and can still contribute call audio.`}
        </p>
      )}
    </SheetPage>
  );
}
