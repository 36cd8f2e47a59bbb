import type { DeviceStore } from '../../records/stores.ts';

/** How a voice is changed: its pitch, and the tone that comes from the size of a throat. */
export type VoiceChange = { readonly semitones: number; readonly formantRatio: number };

/** Of all voices on offer, only `off` is the person's own. */
export const VOICE_PRESETS = {
  off: { semitones: 0, formantRatio: 1 },
  lower: { semitones: -4, formantRatio: 0.88 },
  higher: { semitones: 4, formantRatio: 1.14 },
  neutral: { semitones: -2, formantRatio: 1.06 },
  deep: { semitones: -8, formantRatio: 0.78 },
  bright: { semitones: 8, formantRatio: 1.3 },
} as const satisfies Readonly<Record<string, VoiceChange>>;

export type VoicePreset = keyof typeof VOICE_PRESETS;

const VOICE_PRESET = 'quendle.call.voicePreset';

const isVoicePreset = (text: string): text is VoicePreset => Object.hasOwn(VOICE_PRESETS, text);

export function savedVoicePreset(store: DeviceStore): VoicePreset {
  try {
    const saved = store.get(VOICE_PRESET) ?? 'off';
    if (isVoicePreset(saved)) return saved;
  } catch (error) {
    console.warn('How you sound on calls could not be read:', error);
  }
  return 'neutral'; // it may have been a wish not to be recognised
}

export const saveVoicePreset = (store: DeviceStore, preset: VoicePreset): void => store.set(VOICE_PRESET, preset);
