import type { ReceivedTrack } from '../../../lib/calls/mesh/call-mesh.ts';
import type { PlaybackGain } from './received/playback-gain.ts';

/** Plays what is heard on a call, whatever is on screen. */
export type CallSound = {
  /** Of these, what can be heard, and nothing else. */
  play(received: readonly ReceivedTrack[]): void;
  /** Somebody is to be louder or quieter, or all of it comes from another speaker. */
  adjust(): void;
  /** Browsers may play nothing until the person has pressed something. */
  readonly isBlocked: boolean;
  /** The person has pressed something, or the engine has stopped the page for a while: it pauses all sound then, and leaves it so. */
  resume(): void;
};

export type CallSoundNeeds = {
  readonly document: Document;
  readonly gain: PlaybackGain;
  /** From 0 to 2, where 1 is as loud as they are sent. */
  volumeOf(participant: string): number;
  /** Its name. An empty one is the system's own choice. */
  speaker(): string;
  /** It has been blocked, or is no longer. */
  onBlock(): void;
};

export function createCallSound({ document, gain, volumeOf, speaker, onBlock }: CallSoundNeeds): CallSound {
  const playing = new Map<MediaStreamTrack, { readonly element: HTMLAudioElement; readonly participant: string }>();
  const blocked = new Set<HTMLAudioElement>();

  async function start(element: HTMLAudioElement): Promise<void> {
    try {
      await element.play();
      if (blocked.delete(element)) onBlock();
    } catch (error) {
      // any other one tells that it was taken away again
      if ((error as Error).name !== 'NotAllowedError' || !element.srcObject) return;
      blocked.add(element);
      onBlock();
    }
  }

  function adjust(): void {
    const id = speaker();
    gain.useSpeaker(id);
    for (const [track, { element, participant }] of playing) {
      gain.apply(element, track, volumeOf(participant));
      // while the speaker is away, the one before goes on. Some browsers let no page choose one
      if (element.sinkId !== id) element.setSinkId?.(id).catch((error) => console.warn('The speaker is away:', error));
    }
  }

  return {
    play(received) {
      const heard = new Map(received.map(({ track, participant }) => [track, participant]));
      for (const [track, { element }] of playing) {
        if (heard.has(track)) continue;
        gain.detach(element);
        element.srcObject = null;
        blocked.delete(element);
        playing.delete(track);
      }
      for (const [track, participant] of heard) {
        if (track.kind !== 'audio' || playing.has(track)) continue;
        const element = document.createElement('audio');
        element.srcObject = new MediaStream([track]);
        playing.set(track, { element, participant });
        void start(element);
      }
      adjust();
    },
    adjust,
    get isBlocked() {
      return blocked.size > 0;
    },
    resume() {
      for (const { element } of playing.values()) if (element.paused) void start(element);
    },
  };
}
