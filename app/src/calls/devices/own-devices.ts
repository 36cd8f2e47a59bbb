import type { Life } from '../../../../lib/flow/life.ts';
import type { Page } from '../../open/page.ts';
import { bindCallKeys } from '../call-keys.ts';
import type { LocalDevice, LocalTracks } from '../local-tracks.ts';
import { createDeviceProblems, mutedText } from './device-problems.ts';

export type OwnDevicesNeeds = {
  readonly page: Pick<Page, 'window' | 'showStatus'>;
  tracks(): Pick<LocalTracks, 'isOn' | 'muted' | 'turn'>;
  /** Says why not. */
  mayBeOn(): boolean;
};

/** The microphone and camera of whoever is on a call, as buttons, keys and choices turn them. */
export type OwnDevices = {
  turn(device: LocalDevice, isOn: boolean): void;
  /** Turns over what its button says. */
  toggle(device: LocalDevice): void;
  /** It did not start, or cannot go on. */
  failed(device: LocalDevice, error: unknown): void;
  /** Why they did not start, or are off. */
  readonly problem: string | null;
};

const WORDS: Readonly<Record<LocalDevice, string>> = { mic: 'Microphone', camera: 'Camera' };

export function createOwnDevices(life: Life, { page, tracks, mayBeOn }: OwnDevicesNeeds): OwnDevices {
  const problems = createDeviceProblems();

  function turn(device: LocalDevice, isOn: boolean): void {
    problems.pressed(device);
    if (!isOn || mayBeOn()) tracks().turn(device, isOn);
  }

  const toggle = (device: LocalDevice) => turn(device, !tracks().isOn(device));

  /** The same for whoever has pressed no button that would show it. */
  function toggleByKey(device: LocalDevice): void {
    toggle(device);
    const state = tracks().isOn(device) ? 'on' : 'off';
    page.showStatus({ kind: 'done', text: `${WORDS[device]} ${state}`, isByTheWay: true });
  }

  bindCallKeys(life, page.window, {
    toggleMic: () => toggleByKey('mic'),
    toggleCamera: () => toggleByKey('camera'),
    isMicOn: () => tracks().isOn('mic'),
    talkWhileHeld: (isHeld) => turn('mic', isHeld),
  });
  return {
    turn,
    toggle,
    failed(device, error) {
      console.warn(`The ${device} is off:`, error);
      problems.add(device, error);
    },
    get problem() {
      const texts = [problems.text, mutedText(tracks().muted)].filter((text) => text !== null);
      return texts.join(' ') || null;
    },
  };
}
