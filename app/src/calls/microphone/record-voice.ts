/*
 * Records a clone of a call's track for three seconds of the given clock, or until the recorder
 * stops by itself, and returns the sound as one Blob.
 */
import { type Clock, pause } from '../../../../lib/flow/clock.ts';

const RECORDED_MS = 3000;

/** Records what others would hear, also while the microphone is muted. */
export async function recordVoice(track: MediaStreamTrack, clock: Clock): Promise<Blob> {
  // The clone has its own enabled flag, so unmuting it leaves the track that others receive muted.
  const own = track.clone();
  own.enabled = true;
  const recorder = new MediaRecorder(new MediaStream([own]));
  const pieces: Blob[] = [];
  const ended = new Promise<void>((resolve, reject) => {
    recorder.ondataavailable = ({ data }) => void pieces.push(data);
    recorder.onstop = () => resolve();
    recorder.onerror = () => reject(new Error('the recording failed'));
  });
  try {
    recorder.start();
    await Promise.race([ended, pause(clock, RECORDED_MS)]);
    if (recorder.state !== 'inactive') recorder.stop();
    await ended;
    return new Blob(pieces, { type: recorder.mimeType });
  } finally {
    own.stop();
  }
}
