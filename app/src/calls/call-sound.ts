import type { ReceivedTrack } from '../../../lib/calls/mesh/call-mesh.ts';

/** Plays what is heard on a call, whatever is on screen. */
export type CallSound = {
  /** Of these, what can be heard, and nothing else. */
  play(received: readonly ReceivedTrack[]): void;
};

export function createCallSound(document: Document): CallSound {
  const playing = new Map<MediaStreamTrack, HTMLAudioElement>();
  return {
    play(received) {
      const heard = new Set(received.flatMap(({ track }) => (track.kind === 'audio' ? [track] : [])));
      for (const [track, element] of playing) {
        if (heard.has(track)) continue;
        element.srcObject = null;
        playing.delete(track);
      }
      for (const track of heard) {
        if (playing.has(track)) continue;
        const element = document.createElement('audio');
        element.srcObject = new MediaStream([track]);
        playing.set(track, element);
        element.play().catch(() => {}); // it was taken away again
      }
    },
  };
}
