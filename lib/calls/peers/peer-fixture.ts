import type { Clock } from '../../flow/clock.ts';
import type { LocalTrack } from './media-slots.ts';

/** Everybody's time passes so many times as fast, but that of the engine. */
export function fastClock(times: number): Clock {
  const steadyMs = () => performance.now() * times;
  return {
    nowMs: steadyMs,
    steadyMs,
    later(run, milliseconds) {
      const timer = setTimeout(run, milliseconds / times);
      return () => clearTimeout(timer);
    },
  };
}

/** The engine's own microphone and camera, for tests. */
export async function openMedia(): Promise<readonly LocalTrack[]> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: { width: 320, height: 180 } });
  return stream.getTracks().map((track) => ({ role: track.kind === 'audio' ? 'mic' : 'camera', track }));
}
