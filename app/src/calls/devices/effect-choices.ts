import { unlessSealed } from '../../records/records.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { CALL_BACKGROUNDS } from '../camera/backgrounds.ts';
import { clampBlurStrength } from '../camera/blur-settings.ts';
import { type CameraChoices, EFFECT_MODES, FACE_PRIVACY_MODES } from '../camera/camera-orders.ts';

/** An upright picture is chosen for one call at a time. */
type KeptChoices = Omit<CameraChoices, 'portrait'>;

type Row<Value> = { readonly key: string; read(text: string | null): Value };

const oneOf =
  <Value extends string>([first, ...others]: readonly [Value, ...Value[]]) =>
  (text: string | null): Value =>
    others.find((value) => value === text) ?? first;

/** Under their names on this device. What was never chosen, or cannot be read, is the first of its kind. */
const ROWS: { readonly [Name in keyof KeptChoices]: Row<KeptChoices[Name]> } = {
  mode: { key: 'quendle.call.effectMode', read: oneOf(EFFECT_MODES) },
  strength: {
    key: 'quendle.call.blurStrength',
    read: (text) => clampBlurStrength(text === null ? null : Number(text)),
  },
  background: {
    key: 'quendle.call.background',
    read: (text) => (CALL_BACKGROUNDS.find(({ id }) => id === text) ?? CALL_BACKGROUNDS[0]).id,
  },
  fish: { key: 'quendle.fish.enabled', read: (text) => text === 'true' },
  framing: { key: 'quendle.camera.framing', read: (text) => text !== 'false' },
  facePrivacy: { key: 'quendle.call.facePrivacy', read: oneOf(FACE_PRIVACY_MODES) },
};

/** How the person wants to be seen, from one call to the next. */
export function savedEffects(store: DeviceStore): CameraChoices {
  const read = <Name extends keyof KeptChoices>(name: Name) => ROWS[name].read(store.get(ROWS[name].key));
  return {
    mode: read('mode'),
    strength: read('strength'),
    background: read('background'),
    fish: read('fish'),
    framing: read('framing'),
    // what cannot be read may have been a wish not to be seen
    facePrivacy: unlessSealed(() => read('facePrivacy'), 'mask'),
  };
}

export function saveEffects(store: DeviceStore, choices: Partial<KeptChoices>): void {
  try {
    for (const [name, value] of Object.entries(choices)) store.set(ROWS[name as keyof KeptChoices].key, `${value}`);
  } catch (error) {
    console.warn('How you are seen on calls could not be kept:', error);
  }
}
