import { type Clock, every } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { type AudioSamples, signalLevel, waveformOf } from './audio-samples.ts';
import type { Speaking } from './speaking.ts';
import { SpeakingTracker } from './voice-gate.ts';

/** Whose microphone a track is. A person may be on the call with several devices. */
export type Voice = { readonly participant: string; readonly track: MediaStreamTrack };

/** What comes from a microphone at this moment. */
export type Sound = { readonly level: number; readonly waveform: readonly number[] };

export type FollowedSpeaking = Speaking & {
  /** All voices that there are now. */
  follow(voices: readonly Voice[]): void;
  /** Null while nothing can be measured. */
  soundOf(participant: string): Sound | null;
};

export type SpeakingNeeds = { readonly clock: Clock; readonly samples: AudioSamples };

const LOOK_MS = 50;

/** Listens to the voices themselves: what devices say about it would come late, and need not be true. */
export function createSpeaking(life: Life, { clock, samples }: SpeakingNeeds): FollowedSpeaking {
  const tracker = new SpeakingTracker();
  const changes = createListeners();
  let voices: readonly Voice[] = [];

  function look(): void {
    const levels = new Map<string, number>();
    for (const { participant, track } of voices) {
      const heard = samples.of(track);
      levels.set(participant, Math.max(levels.get(participant) ?? 0, heard ? signalLevel(heard) : 0));
    }
    if (tracker.update(levels, clock.steadyMs())) changes.tell();
  }

  life.onClose(samples.close);
  life.onClose(every(clock, LOOK_MS, look));
  return {
    has: (participant) => tracker.speaking.has(participant),
    onChange: changes.add,
    follow(next) {
      voices = next;
      samples.follow(next.map(({ track }) => track));
    },
    soundOf(participant) {
      const sounds = voices.flatMap((voice): readonly Sound[] => {
        const heard = voice.participant === participant ? samples.of(voice.track) : null;
        return heard ? [{ level: signalLevel(heard), waveform: waveformOf(heard) }] : [];
      });
      return sounds.sort((a, b) => b.level - a.level)[0] ?? null;
    },
  };
}
