/*
 * Draws the buttons for the voices, a status line, and a preview while a microphone is in use. The
 * component keeps no copy of the choice: a click goes to `voice.choose`, the voice tells its
 * listeners, and the redraw reads `preset` and `state` afresh. The preview records the track of
 * the state that is on and plays it from an object URL.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { recordVoice } from './record-voice.ts';
import type { Voice } from './voice.ts';
import type { VoicePreset } from './voice-presets.ts';
import { voiceText } from './voice-text.ts';

/**
 * The order here is the order of the buttons. The Record type makes a preset without a name fail
 * to compile.
 */
const NAMES: Readonly<Record<VoicePreset, string>> = {
  off: 'Off',
  lower: 'Lower',
  higher: 'Higher',
  neutral: 'Neutral',
  deep: 'Deep',
  bright: 'Bright',
};

type VoiceEffectsProps = { readonly voice: Voice; readonly clock: Clock };

/** How the person sounds on the call, beside how they are seen. */
export function VoiceEffects({ voice, clock }: VoiceEffectsProps) {
  // Each new object differs from the last one, so setting it always draws again. The value itself
  // is never read.
  const [, redraw] = useState({});
  // What `onChange` returns takes the listener off again, when the component goes or gets another
  // voice.
  useEffect(() => voice.onChange(() => redraw({})), [voice]);
  return (
    <section class="effect">
      <h3 id="changeMyVoice">Change my voice</h3>
      <fieldset id="voicePresets" class="segments" aria-labelledby="changeMyVoice">
        {Object.entries(NAMES).map(([preset, name]) => (
          <button
            key={preset}
            type="button"
            aria-pressed={preset === voice.preset}
            onClick={() => voice.choose(preset as VoicePreset)}
          >
            {name}
          </button>
        ))}
      </fieldset>
      <p id="voiceStatus" class={voice.state.at === 'failed' ? 'error' : 'hint'} aria-live="polite">
        {voiceText(voice)}
      </p>
      {voice.state.at === 'on' && <VoicePreview track={voice.state.track} clock={clock} />}
    </section>
  );
}

function VoicePreview({ track, clock }: { readonly track: MediaStreamTrack; readonly clock: Clock }) {
  const player = useRef<HTMLAudioElement>(null);
  const [isListening, setListening] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  async function listen(): Promise<void> {
    setListening(true);
    setProblem(null);
    try {
      const address = URL.createObjectURL(await recordVoice(track, clock));
      const { current } = player;
      // The preview may have left the page during the recording, for instance because the
      // microphone was turned off. Then there is no player.
      if (current) {
        // The address must live until the sound has been played to its end, since the player reads
        // from it.
        current.onended = () => URL.revokeObjectURL(address);
        current.src = address;
        await current.play();
      }
    } catch (error) {
      setProblem(`Your voice could not be played: ${messageOf(error)}`);
    }
    // Reached after success and failure alike. `play()` settles when playback begins, so the
    // button is free again while the sound is still running.
    setListening(false);
  }

  return (
    <>
      <button id="voicePreview" type="button" disabled={isListening} onClick={listen}>
        {isListening ? 'Listening…' : 'Hear yourself'}
      </button>
      {problem && (
        <p class="error" role="alert">
          {problem}
        </p>
      )}
      {/* biome-ignore lint/a11y/useMediaCaption: the person's own words of a moment ago */}
      <audio id="voicePreviewAudio" ref={player} />
    </>
  );
}
