import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { backgroundPicture, CALL_BACKGROUNDS } from '../camera/backgrounds.ts';
import type { CameraEffects } from '../camera/camera-effects.ts';
import type { CameraStats, EffectMode, FacePrivacyMode } from '../camera/camera-orders.ts';
import type { Voice } from '../microphone/voice.ts';
import { VoiceEffects } from '../microphone/voice-effects.tsx';
import { effectStatus, FACE_PRIVACY_WORDS } from './effect-words.ts';

const MODES: Readonly<Record<EffectMode, string>> = { off: 'Off', blur: 'Blur', replace: 'Backdrop' };
const FACES: Readonly<Record<FacePrivacyMode, string>> = { off: 'Off', mask: 'Mask', avatar: 'Avatar' };

export type EffectsNeeds = { readonly camera: CameraEffects; readonly voice: Voice; readonly clock: Clock };

/** How the person is seen and heard on the call, for as long as it is on screen. */
export function openEffects(
  document: Document,
  shown: Pick<Life, 'signal'>,
  { camera, voice, clock }: EffectsNeeds,
): void {
  const life = { signal: AbortSignal.any([shown.signal, camera.signal]) };
  openSheet(document, {
    id: 'effects',
    label: 'effectsHeading',
    atSide: true,
    life,
    view(sheet) {
      sheet.dialog.classList.add('in-call');
      sheet.onClose(camera.onChange(sheet.redraw));
      return () => (
        <SheetPage id="effectsHeading" title="Effects" close={() => sheet.close()} closeLabel="Close Effects">
          <Background camera={camera} />
          <FacePrivacy camera={camera} />
          <VoiceEffects voice={voice} clock={clock} />
        </SheetPage>
      );
    },
  });
}

function Background({ camera: { choices, report, choose } }: { readonly camera: CameraEffects }) {
  const { mode, background, strength, fish, framing } = choices;
  const status = report && effectStatus(report);
  return (
    <section class="effect" {...(report && dataOf(report.stats))}>
      <h3 id="behindYou">Behind you</h3>
      <Segments id="effectModes" label="behindYou" names={MODES} chosen={mode} choose={(mode) => choose({ mode })} />
      {mode === 'blur' && (
        <div class="setting">
          <label for="blurStrength">Strength</label>
          <input
            id="blurStrength"
            type="range"
            min={0}
            max={100}
            value={strength * 100}
            onInput={({ currentTarget }) => choose({ strength: currentTarget.valueAsNumber / 100 })}
          />
        </div>
      )}
      {mode === 'replace' && (
        <fieldset id="backgroundChoices" class="backdrops" aria-label="Backdrop">
          {CALL_BACKGROUNDS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              data-background={id}
              aria-pressed={id === background}
              onClick={() => choose({ background: id })}
            >
              <img src={backgroundPicture(id)} alt="" />
              {label}
            </button>
          ))}
        </fieldset>
      )}
      {mode === 'replace' && CALL_BACKGROUNDS.some(({ id, sea }) => sea && id === background) && (
        <SwitchSetting id="fishToggle" label="Fish swimming past" isOn={fish} choose={(fish) => choose({ fish })} />
      )}
      {mode !== 'off' && (
        <SwitchSetting
          id="framingToggle"
          label="Keep me in the middle"
          isOn={framing}
          choose={(framing) => choose({ framing })}
        />
      )}
      {status && (
        <p id="effectStatus" class={STATUS_CLASSES[status.kind]} role="status">
          {status.text}
        </p>
      )}
    </section>
  );
}

/** Only what is not seen anyway. */
const STATUS_CLASSES = { plain: 'for-ears', warning: 'hint', working: 'hint', broken: 'error' } as const;

/** How the camera's frames fare, for whoever measures it. */
const dataOf = ({ fps, frameCostMs, frames }: CameraStats) => ({
  'data-fps': fps,
  'data-frame-cost-ms': frameCostMs.toFixed(2),
  ...Object.fromEntries(Object.entries(frames).map(([path, count]) => [`data-${path}`, count])),
});

const FacePrivacy = ({ camera: { choices, report, choose } }: { readonly camera: CameraEffects }) => {
  const words = report && FACE_PRIVACY_WORDS[report.choices.facePrivacy];
  return (
    <section class="effect">
      <h3 id="hideMyFace">Hide my face</h3>
      <Segments
        id="facePrivacyModes"
        label="hideMyFace"
        names={FACES}
        chosen={choices.facePrivacy}
        choose={(facePrivacy) => choose({ facePrivacy })}
      />
      {words && (
        <p id="facePrivacyNotice" class="hint" role="status">
          {words}
        </p>
      )}
    </section>
  );
};

type SegmentsProps<Value extends string> = {
  readonly id: string;
  /** The id of the heading. */
  readonly label: string;
  readonly names: Readonly<Record<Value, string>>;
  readonly chosen: Value;
  choose(value: Value): void;
};

const Segments = <Value extends string>({ id, label, names, chosen, choose }: SegmentsProps<Value>) => (
  <fieldset id={id} class="segments" aria-labelledby={label}>
    {(Object.keys(names) as Value[]).map((value) => (
      <button key={value} type="button" aria-pressed={value === chosen} onClick={() => choose(value)}>
        {names[value]}
      </button>
    ))}
  </fieldset>
);
