import { useState } from 'preact/hooks';
import { LOUDEST, type PersonVolumes } from './person-volume.ts';

const STEP = 5;
/** Near 100 % the slider stays there: it would be hard to find again. */
const NOTCH = 7;

type VolumeSliderProps = {
  readonly participant: string;
  readonly name: string;
  readonly volumes: PersonVolumes;
};

/** How loud somebody is for this person alone. */
export function VolumeSlider({ participant, name, volumes }: VolumeSliderProps) {
  const [percent, setPercent] = useState(Math.round(volumes.of(participant) * 100));

  function slide({ currentTarget }: { readonly currentTarget: HTMLInputElement }): void {
    const { valueAsNumber: at } = currentTarget;
    // whoever comes from there goes on, also by single steps
    const next = percent !== 100 && Math.abs(at - 100) <= NOTCH ? 100 : at;
    currentTarget.valueAsNumber = next;
    volumes.set(participant, next / 100);
    setPercent(next);
  }

  return (
    <div class="field">
      <label for="personVolume">Volume</label>
      <input
        id="personVolume"
        type="range"
        min={0}
        max={LOUDEST * 100}
        step={STEP}
        list="volumeNotch"
        value={percent}
        aria-label={`Volume for ${name}`}
        aria-valuetext={volumeText(percent)}
        onInput={slide}
        onChange={() => volumes.save(participant)}
      />
      <datalist id="volumeNotch">
        <option value="100" />
      </datalist>
      <p class="hint">{volumeText(percent)}</p>
    </div>
  );
}

const volumeText = (percent: number): string => (percent === 0 ? 'Silenced for you' : `${percent}%`);
