import { render } from 'preact';
import { every } from '../../../lib/flow/clock.ts';
import { formatClock } from '../../../lib/ui/dates.ts';
import { saveFile } from '../../../lib/ui/save-file.ts';
import type { Composer } from '../conversation/composer/composer.ts';
import type { OpenConversation } from '../conversation/open-conversation.ts';
import { formatFileSize } from '../files/file-size.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { CallRules } from './call-rules.ts';
import { openMeetingPanel } from './meeting/meeting-panel.tsx';
import { meetingNoticeText } from './meeting/meeting-words.ts';
import type { KeptRecording } from './recording/kept-recording.ts';
import type { CallRecording } from './recording/record-call.ts';
import { elapsedText, PAUSED, recordedText, recordingHereText, unconfirmedText } from './recording/recording-words.ts';

export type CallLinesNeeds = CallRules & {
  readonly element: HTMLElement;
  readonly recording: CallRecording;
  readonly kept: KeptRecording;
  readonly composer: Pick<Composer, 'draft'>;
  /** Where the person writes now. */
  shown(): Pick<OpenConversation, 'conversation' | 'files'>;
};

/** Says above the room what everybody there must know of its calls, and what has become of the person's own recording. */
export function showCallLines(room: OpenRoom, needs: CallLinesNeeds): void {
  const { element, meeting, notices, recording, kept, composer } = needs;
  const { clock, stage } = room.page;
  stage.whileShown(room, (shown) => {
    const draw = () =>
      render(
        <>
          {meeting.isOn && <MeetingLine room={room} meeting={meeting} />}
          <RecordingLine recording={recording} notices={notices} />
          {kept.current && (
            <KeptLine room={room} kept={kept} composer={composer} shown={needs.shown} {...kept.current} />
          )}
        </>,
        element,
      );
    // how long it lasts, and what becomes of the file in a message
    const stop = every(clock, 1000, () => (recording.running || kept.current) && draw());
    for (const { onChange } of [meeting, notices, recording, kept]) shown.onClose(onChange(draw));
    shown.onClose(() => {
      stop();
      render(null, element);
    });
    draw();
  });
}

function MeetingLine({ room, meeting }: { readonly room: OpenRoom } & Pick<CallLinesNeeds, 'meeting'>) {
  const { participant: me, participants } = room.session;
  const raised = participants().filter(({ participant }) => {
    return meeting.hands.has(participant) && !meeting.isSpeaker(participant);
  });
  const isUp = meeting.hands.has(me);
  const notice = meetingNoticeText({
    isHost: meeting.host !== null,
    isSpeaker: meeting.isSpeaker(me),
    isHandUp: isUp,
    raised: raised.length,
  });
  return (
    <div class="call-line">
      <p id="meetingNotice" role="status">
        {notice}
      </p>
      {meeting.host && (
        <button type="button" onClick={() => openMeetingPanel(room, meeting)}>
          Speakers
        </button>
      )}
      {!meeting.maySpeak(me) && (
        <button id="raiseHand" type="button" aria-pressed={isUp} onClick={() => meeting.raiseHand(!isUp)}>
          {isUp ? 'Lower your hand' : 'Raise your hand'}
        </button>
      )}
    </div>
  );
}

function RecordingLine({ recording, notices }: Pick<CallLinesNeeds, 'recording' | 'notices'>) {
  const { running } = recording;
  const { current } = notices;
  if (running) {
    const { isPaused, capture, bytes, elapsedMs } = running;
    const here = isPaused ? PAUSED : recordingHereText(capture, formatFileSize(bytes));
    return (
      <div class="call-line" data-recording="on">
        <p id="recordingBanner">
          {here} {current?.who}
        </p>
        <span id="recordingElapsed">{elapsedText(elapsedMs)}</span>
        <button id="recordingPause" type="button" aria-pressed={isPaused} onClick={recording.togglePause}>
          {isPaused ? 'Resume recording' : 'Pause recording'}
        </button>
        <button id="recordingStop" type="button" onClick={recording.toggle}>
          Stop recording
        </button>
      </div>
    );
  }
  if (!current) return null;
  const { state, since, heardAt, who } = current;
  return (
    <div class="call-line" data-recording={state}>
      <p id="recordingBanner" role="status">
        {state === 'on' ? recordedText(formatClock(since), who) : unconfirmedText(formatClock(heardAt))}
      </p>
    </div>
  );
}

type KeptLineProps = { readonly room: OpenRoom } & Pick<CallLinesNeeds, 'kept' | 'composer' | 'shown'> &
  NonNullable<KeptRecording['current']>;

const NOT_HERE = 'Choose a conversation you can send to before adding the recording. Your local copy is kept.';

const WHERE = {
  nowhere: 'Save it or add it to a message. Adding it keeps this local copy until you discard it.',
  held: 'Held in your message draft, not uploaded yet. See the note above the message box.',
  added: 'Added to your message draft; press Send to share it. You can still save this local copy.',
} as const;

function KeptLine({ room, kept, composer, shown, roomId, file }: KeptLineProps) {
  const { window, dialogs } = room.page;
  const { conversation, files } = shown();
  const inDraft = composer.draft(conversation.key).files.files.find(({ source }) => source === file);
  const where = inDraft ? (inDraft.state === 'ready' ? 'added' : 'held') : 'nowhere';
  const save = () => {
    saveFile(window.document, file, file.name);
    kept.noteSaved();
  };
  const add = () => {
    if (conversation.log.readOnly || conversation.closedNote) room.say({ kind: 'problem', text: NOT_HERE });
    else files.add([file]);
  };
  const discard = async () => {
    const isSure = await dialogs.confirmInRoom(room, {
      title: 'Discard the local recording?',
      message:
        'Files already added to a message draft remain there; remove them from that draft separately. Saved or sent copies stay.',
      confirmLabel: 'Discard',
      danger: true,
    });
    if (isSure && kept.current?.file === file) kept.discard();
  };
  return (
    <div class="call-line">
      <p id="recordingReady">
        Your recording is ready: {file.name}, {formatFileSize(file.size)}. {WHERE[where]}
      </p>
      <button id="recordingSave" type="button" onClick={save}>
        Save to this device
      </button>
      {roomId === room.session.roomId && (
        <button id="recordingShare" type="button" disabled={where !== 'nowhere'} onClick={add}>
          Add to message
        </button>
      )}
      <button id="recordingDiscard" type="button" onClick={() => void discard()}>
        Discard
      </button>
    </div>
  );
}
