import { createListeners } from '../../../../lib/flow/listeners.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { formatFileSize } from '../../files/file-size.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { CallRules } from '../call-rules.ts';
import type { RoomCall } from '../room-call.ts';
import type { KeptRecording } from './kept-recording.ts';
import type { RecordingDisk } from './recording-on-disk.ts';
import { stoppedText } from './recording-words.ts';
import type { RunningRecording } from './start-recording.ts';

/** The recording that this device makes of the room's call. */
export type CallRecording = {
  readonly running: Omit<RunningRecording, 'pause' | 'resume' | 'stop' | 'copy'> | null;
  /** Begins, once the person has chosen what to record and all members on the call know; or stops. */
  toggle(): void;
  togglePause(): void;
  onChange(listener: () => void): () => void;
};

export type CallRecordingNeeds = CallRules & {
  readonly call: RoomCall;
  readonly kept: KeptRecording;
  readonly disk: Pick<RecordingDisk, 'begin'>;
  /** The title of the room, with its projects. */
  title(): string;
};

const FINISHING = 'The previous recording is finishing. Try again when it is ready.';
const HIDDEN =
  'Video recording paused because this app was hidden. Return and press Resume to continue; the hidden interval is omitted.';

export function createCallRecording(room: OpenRoom, needs: CallRecordingNeeds): CallRecording {
  const { call, meeting, notices, kept, disk, title } = needs;
  const { session, page } = room;
  const { document } = page.window;
  const changes = createListeners('call recording');
  let running: RunningRecording | null = null;
  let isStarting = false;

  async function start(): Promise<void> {
    if (kept.isFinishing) throw new Error(FINISHING);
    if (notices.refusal) throw new Error(notices.refusal);
    const { startRecording } = await import('./start-recording.ts');
    const replaces = kept.current !== null;
    running = await startRecording(room, { call, meeting, notices, title, replaces, disk, onOver: stop });
    // the person was told that it goes
    if (running) kept.discard();
    changes.tell();
  }

  async function toggle(): Promise<void> {
    if (running) return stop();
    if (isStarting) return;
    isStarting = true;
    try {
      await start();
    } catch (error) {
      page.showStatus({ kind: 'problem', text: messageOf(error) });
    }
    isStarting = false;
  }

  async function stop(reason?: string): Promise<void> {
    if (!running) return;
    const { copy } = running;
    const work = running.stop();
    running = null;
    changes.tell();
    try {
      const file = await kept.finish(session.roomId, work, copy);
      // a room that is forgotten has taken it along
      if (!file && !room.current()) return;
      page.showStatus({ kind: 'done', text: stoppedText(file && formatFileSize(file.size), reason) });
    } catch (error) {
      console.error('A recording could not be put into a file:', error);
      page.showStatus({ kind: 'problem', text: messageOf(error) });
    }
  }

  function pauseHidden(): void {
    if (!document.hidden || !running || running.capture === 'audio' || running.isPaused) return;
    running.pause();
    changes.tell();
    page.showStatus({ kind: 'done', text: HIDDEN });
  }

  document.addEventListener('visibilitychange', pauseHidden, { signal: room.signal });
  // the file is there later than the room has closed. At once: a room that is forgotten takes along what is being finished
  room.signal.addEventListener('abort', () => void stop());
  return {
    get running() {
      return running;
    },
    toggle: () => void toggle(),
    togglePause() {
      if (running?.isPaused) running.resume();
      else running?.pause();
      changes.tell();
    },
    onChange: changes.add,
  };
}
