/*
 * Starts a recording in a fixed order: the person chooses, the room is told, and then the recorder
 * begins. What has to end with the recording hangs on one life: the notice, the picture, the
 * recorder, the timers and the listener to the call. Closing it ends them together, after `stop`,
 * a failure or a call that changed meanwhile. When a running recording cannot go on, `onOver` is
 * told, and stopping is left to whoever holds the returned object.
 */
import type { Capture } from '../../../../lib/chat/control-message.ts';
import { ENVELOPE_MAX_FILE_BYTES } from '../../../../lib/files/envelope-metadata.ts';
import { every } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { CallRules } from '../call-rules.ts';
import type { RoomCall } from '../room-call.ts';
import { createCompositor } from './compositor.ts';
import { finishFile } from './finish-file.ts';
import { type CallNow, leftOutOfVideo, recordableScreens, recordedCall } from './recorded-call.ts';
import { createCallRecorder } from './recorder.ts';
import type { DiskCopy, RecordingDisk } from './recording-on-disk.ts';
import { askWhatToRecord } from './recording-sheet.tsx';
import { recordingFileName } from './recording-types.ts';

export type RunningRecording = {
  readonly capture: Capture;
  readonly bytes: number;
  /** Without the pauses. */
  readonly elapsedMs: number;
  readonly isPaused: boolean;
  pause(): void;
  resume(): void;
  /** At once, also where the file takes a moment. */
  stop(): Promise<File>;
  readonly copy: DiskCopy;
};

export type StartRecordingNeeds = CallRules & {
  readonly call: RoomCall;
  /** Stands in the picture. */
  title(): string;
  /** The recording before would go. */
  readonly replaces: boolean;
  readonly disk: Pick<RecordingDisk, 'begin'>;
  /** It cannot go on. Without a reason where the person has left the call. */
  onOver(reason?: string): void;
};

/** Sealed, a file is larger. */
const MOST_BYTES = Math.floor(ENVELOPE_MAX_FILE_BYTES * 0.95);
const LOOK_MS = 1000;
const CONFIRM_MS = 5 * 60_000;
const NOT_ON_DISK =
  'This device has no space to keep your recording while it runs. It goes on, but is lost if Quendle ends before you save it.';

/** Asks what to record, tells everybody, and begins. Null when the person does not want to, or the call is another by then. */
export async function startRecording(room: OpenRoom, needs: StartRecordingNeeds): Promise<RunningRecording | null> {
  const { call, meeting, notices, onOver } = needs;
  const { session, page, access } = room;
  const { clock, window } = page;
  const { document } = window;
  const { own } = call;
  const callId = session.calls.current?.id;
  const { epoch } = session;
  if (!own || !callId) return null;

  // The sheet and the announcement take time, in which the person may leave or the call or epoch
  // may change. So this is asked again after both.
  const isSame = () => call.own === own && session.calls.current?.id === callId && session.epoch === epoch;
  // Built anew on each use, since participants, tracks and the right to speak change during a
  // call.
  const now = (): CallNow => ({
    callId,
    title: needs.title(),
    roomId: session.roomId,
    participants: session.participants(),
    device: session.device,
    sent: own.sent,
    received: own.mesh.received(),
    maySpeak: meeting.maySpeak,
    isSpeaking: call.speaking.has,
  });

  const choice = await askWhatToRecord(room, {
    clock,
    title: room.title,
    destructs: access?.destruct === true,
    replaces: needs.replaces,
    screens: () => recordableScreens(now()),
    leftOut: () => leftOutOfVideo(now()),
  });
  if (!choice || !isSame()) return null;
  const { capture, screen } = choice;
  // Checked before the announcement, so a video recording refused here is not announced to the
  // room.
  if (capture !== 'audio' && document.hidden) throw new Error('Keep this app visible to start video recording.');

  const notice = await notices.announce(capture);
  const life = createLife();
  life.onClose(notice.end);
  if (!isSame()) {
    // The room has been told by now, and closing the life tells it that the recording is over.
    void life.close();
    return null;
  }
  try {
    const look = () => (isSame() ? recordedCall(now(), screen) : null);
    const picture =
      capture === 'audio' ? null : createCompositor({ layout: capture, document, clock, look, onFailed: onOver });
    if (picture) life.onClose(picture.close);
    const video = picture?.track ?? null;
    /** Null until everything stands: of a recording that did not begin, nothing goes to the disk. */
    let onDisk: DiskCopy | null = null;
    const recorder = createCallRecorder({
      video,
      mostBytes: MOST_BYTES,
      clock,
      onPiece: (piece) => onDisk?.add(piece),
      onEnded: onOver,
    });
    // not waited for: the notice has to end also while the page goes
    life.onClose(() => void recorder.stop());
    const name = recordingFileName(clock.nowMs(), recorder.type);
    // Keeps what stands before the first semicolon: `audio/webm;codecs=opus` becomes `audio/webm`.
    const [type = ''] = recorder.type.split(';');

    /** What one hears here, and what one says. */
    const heard = () => {
      // Received tracks under the person's own name are left out, and so is whoever they have
      // turned down to 0. Where no volume is known, undefined is compared with 0 and the track
      // stays in.
      const received = own.mesh.received().filter(({ participant }) => {
        return participant !== session.participant && call.volumesFor(participant)?.of(participant) !== 0;
      });
      return [...received.map(({ track }) => track), own.tracks.track('mic')].filter((track) => track !== null);
    };
    const follow = () => {
      // Asked first because `isSame` also fails when the person has left, and leaving has to be
      // told without a reason.
      if (call.own !== own) onOver();
      else if (!isSame() || !notice.stands()) onOver('the original call or recording permission changed');
      else recorder.setTracks(heard());
    };
    // The look each second also notices what a change of the call may not tell, such as a notice
    // that no longer stands.
    life.onClose(every(clock, LOOK_MS, follow));
    life.onClose(call.onChange(follow));
    const unconfirmed = () => onOver('the recording warning could not be confirmed');
    life.onClose(every(clock, CONFIRM_MS, () => void notice.confirm().catch(unconfirmed)));
    follow();

    const { roomId, participant } = session;
    const copy = needs.disk.begin({ roomId, participant, name, type }, () =>
      page.showStatus({ kind: 'problem', text: NOT_ON_DISK }),
    );
    // Nothing is awaited between creating the recorder and this line, so pieces that arrive in
    // later tasks find the copy in place.
    onDisk = copy;
    return {
      capture,
      get bytes() {
        return recorder.bytes;
      },
      get elapsedMs() {
        return recorder.elapsedMs;
      },
      get isPaused() {
        return recorder.isPaused;
      },
      pause() {
        // The recorder pauses before the picture and resumes after it, so it does not run on while
        // the picture stands still.
        recorder.pause();
        picture?.pause();
      },
      resume() {
        picture?.resume();
        recorder.resume();
      },
      async stop() {
        // The recorder is stopped before the life closes the picture it records. The notice ends
        // without waiting for the file.
        const recorded = recorder.stop();
        void life.close();
        return finishFile(new File([await recorded], name, { type }));
      },
      copy,
    };
  } catch (error) {
    // The room was told before this block began, so a failure in it has to end the notice too.
    void life.close();
    throw error;
  }
}
