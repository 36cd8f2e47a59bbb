import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { DeviceStore } from '../records/stores.ts';
import { type CallSound, createCallSound } from './call-sound.ts';
import { type CameraEffects, createCameraEffects } from './camera/camera-effects.ts';
import { type DeviceList, followDevices } from './devices/device-list.ts';
import { localDevices } from './devices/open-device.ts';
import { createOwnView, type OwnView } from './devices/own-view.ts';
import type { LocalDevice, LocalDevices } from './local-tracks.ts';
import { createVoice, type Voice } from './microphone/voice.ts';
import { createPlaybackGain } from './received/playback-gain.ts';
import { createAudioSamples } from './speaking/audio-samples.ts';
import { createSpeaking, type FollowedSpeaking } from './speaking/create-speaking.ts';

export type OwnMediaNeeds = {
  readonly window: Window;
  readonly store: DeviceStore;
  readonly clock: Clock;
  volumeOf(participant: string): number;
  /** The sound is blocked, or no longer. */
  onBlock(): void;
  /** Opens it anew, if it is open. */
  renew(device: LocalDevice): void;
};

/** What this device has for a call: to speak and be seen, and to hear others. */
export type OwnMedia = {
  readonly devices: LocalDevices;
  readonly list: DeviceList;
  readonly ownView: OwnView;
  readonly voice: Voice;
  readonly camera: CameraEffects;
  readonly sound: CallSound;
  readonly speaking: FollowedSpeaking;
};

export function openOwnMedia(life: Life, { window, store, clock, volumeOf, onBlock, renew }: OwnMediaNeeds): OwnMedia {
  const { document, navigator } = window;
  const { mediaDevices } = navigator;
  const gain = createPlaybackGain();
  life.onClose(gain.close);
  const sound = createCallSound({ document, gain, volumeOf, onBlock, speaker: () => list.speaker() });
  document.addEventListener('resume', sound.resume, { signal: life.signal });
  const use = (device: LocalDevice | 'speaker') => (device === 'speaker' ? sound.adjust() : renew(device));
  const list = followDevices(life, { mediaDevices, store, use });
  const voice = createVoice({ store, clock, renew: () => renew('mic') });
  const camera = createCameraEffects(life, { store, document });
  return {
    list,
    voice,
    camera,
    sound,
    ownView: createOwnView(store, document.documentElement),
    devices: localDevices({ mediaDevices, store, voice, camera, onAllowed: list.lookAgain }),
    speaking: createSpeaking(life, { clock, samples: createAudioSamples() }),
  };
}
