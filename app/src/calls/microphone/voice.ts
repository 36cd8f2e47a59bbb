/*
 * Holds the chosen voice and what has become of it, and turns a microphone track into the track
 * that the call sends. `choose` changes the preset and asks for the microphone anew; `mask` then
 * reads that preset and moves the state to on or failed. Every change of state is told to the
 * listeners, which read `preset` and `state` through getters.
 */
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { DeviceUse } from '../local-tracks.ts';
import { type MaskedVoice, maskVoice } from './masked-voice.ts';
import { savedVoicePreset, saveVoicePreset, VOICE_PRESETS, type VoicePreset } from './voice-presets.ts';

/** How the person sounds on a call. */
export type Voice = {
  readonly preset: VoicePreset;
  readonly state: VoiceState;
  choose(preset: VoicePreset): void;
  /** Gives what the call gets of this microphone. */
  mask(microphone: MediaStreamTrack, use: DeviceUse): Promise<MediaStreamTrack>;
  onChange(listener: () => void): () => void;
};

export type VoiceState =
  { readonly at: 'off' } | ({ readonly at: 'on' } & MaskedVoice) | { readonly at: 'failed'; readonly reason: string };

export type VoiceNeeds = {
  readonly store: DeviceStore;
  readonly clock: Clock;
  /** Opens the microphone anew, if it is open. */
  renew(): void;
};

const OFF: VoiceState = { at: 'off' };

export function createVoice({ store, clock, renew }: VoiceNeeds): Voice {
  const changes = createListeners();
  let preset = savedVoicePreset(store);
  let state = OFF;

  function become(next: VoiceState): void {
    state = next;
    changes.tell();
  }

  async function changed(microphone: MediaStreamTrack, use: DeviceUse): Promise<MaskedVoice> {
    // The preset is read when masking starts. A later choice reaches the call only through another
    // `mask`.
    if (preset !== 'off') return maskVoice(microphone, VOICE_PRESETS[preset], { clock, use });
    return { track: microphone, addedMs: 0, baseMs: 0 };
  }

  return {
    get preset() {
      return preset;
    },
    get state() {
      return state;
    },
    choose(next) {
      if (next === preset) return;
      // Set before `renew`, so that a microphone opened from there already gets the new voice.
      preset = next;
      renew();
      become(OFF);
      saveVoicePreset(store, next);
    },
    async mask(microphone, use) {
      const { signal } = use;
      /** Reports a failure, but not to a person who has turned the microphone off or chosen another voice since. */
      function fail(error: unknown): void {
        if (!signal.aborted) become({ at: 'failed', reason: messageOf(error) });
        // The caller hears of each failure, even after an abort. Only the state shown to the
        // person is held back.
        use.failed(error);
      }
      // Only an active voice goes back to off. A failure stays readable after the microphone has
      // been closed.
      signal.addEventListener('abort', () => state.at === 'on' && become(OFF));
      try {
        // `fail` also goes along as the callback, so a mask that breaks later is reported like one
        // that never started.
        const voice = await changed(microphone, { ...use, failed: fail });
        // Masking may finish after the abort. The state must not turn on then.
        if (!signal.aborted) become({ at: 'on', ...voice });
        return voice.track;
      } catch (error) {
        fail(error);
        throw error;
      }
    },
    onChange: changes.add,
  };
}
