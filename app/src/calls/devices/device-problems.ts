import { OTHER_BROWSER } from '../call-words.ts';
import type { LocalDevice } from '../local-tracks.ts';

/** What the person has asked for and does not get. */
export type DeviceProblems = {
  /** What to say of it, or null. */
  readonly text: string | null;
  add(device: LocalDevice, error: unknown): void;
  /** The person tries this one once more, or goes on without the other. */
  pressed(device: LocalDevice): void;
};

/** How an error is called that comes from the change of a voice, not from a device. */
export const VOICE_MASK_ERROR = 'VoiceMaskError';
const VOICE_MASK_FAILED =
  'Microphone muted: voice masking failed. Press Microphone to retry. You can choose Off in Effects, under More, to use your own voice.';

/** Opens muted devices anew. */
export const RESUME = 'Resume call media';

type Reason = 'masking' | 'refused' | 'busy' | 'missing' | 'impossible' | 'other';
type Words = { readonly name: string; readonly any: string; readonly they: string; readonly them: string };

const WORDS: Readonly<Record<LocalDevice | 'both', Words>> = {
  mic: { name: 'Microphone', any: 'microphone', they: 'it is', them: 'it' },
  camera: { name: 'Camera', any: 'camera', they: 'it is', them: 'it' },
  both: { name: 'Microphone and camera', any: 'microphone or camera', they: 'they are', them: 'them' },
};

const SENTENCES: Readonly<Record<Reason, (words: Words) => string>> = {
  masking: () => VOICE_MASK_FAILED,
  refused: ({ name, them }) => `${name} blocked. Allow ${them} in your browser settings.`,
  busy: ({ name, them }) => `${name} could not start. Close other apps using ${them}, then try again.`,
  missing: ({ any, they }) => `No ${any} was found. Check that ${they} connected, then try again.`,
  impossible: ({ any }) => `This browser cannot use a ${any} on calls. ${OTHER_BROWSER}`,
  other: ({ name }) => `${name} could not start. Check your device and browser settings, then try again.`,
};

/** Devices that the system has muted, as with a key on the keyboard or for a phone call. */
export function mutedText(devices: readonly LocalDevice[]): string | null {
  const [device] = devices;
  if (!device) return null;
  const { name, them } = WORDS[devices.length > 1 ? 'both' : device];
  return `${name} muted by your device or another app. Unmute ${them} there, or choose ${RESUME} under More.`;
}

function reasonOf(error: unknown): Reason {
  const { name, message } = error instanceof Error || error instanceof DOMException ? error : { name: '', message: '' };
  if (name === VOICE_MASK_ERROR) return 'masking';
  const isRefused = /permission (denied|dismissed)|not allowed/i.test(message);
  if (isRefused || name === 'NotAllowedError' || name === 'SecurityError') return 'refused';
  if (name === 'NotReadableError') return 'busy';
  if (name === 'NotSupportedError') return 'impossible';
  return name === 'NotFoundError' ? 'missing' : 'other';
}

export function createDeviceProblems(): DeviceProblems {
  const reasons = new Map<LocalDevice, Reason>();
  /** Whoever goes on without a device need not read of it all the time. */
  let isSaid = false;
  return {
    get text() {
      if (!isSaid) return null;
      const { mic, camera } = Object.fromEntries(reasons);
      if (mic && mic === camera) return SENTENCES[mic](WORDS.both);
      return Array.from(reasons, ([device, reason]) => SENTENCES[reason](WORDS[device])).join(' ');
    },
    add(device, error) {
      reasons.set(device, reasonOf(error));
      isSaid = true;
    },
    pressed(device) {
      reasons.delete(device);
      isSaid = false;
    },
  };
}
