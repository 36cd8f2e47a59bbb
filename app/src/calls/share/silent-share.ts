import type { OwnShare } from './own-share.ts';

const NO_SOUND = 'No sound was captured. Check screen and system audio recording permissions, then restart sharing.';
const NO_SOUND_OF_TAB = 'No sound is shared. To share sound, share a browser tab and tick Share tab audio.';
const NO_SOUND_HERE = 'No sound is shared: this browser shares pictures alone.';

/** There the desktop asks the system for its sound. Elsewhere it has none to give. */
const SYSTEMS_WITH_SOUND = ['darwin', 'win32'];

/** Null while nothing is shared, sound comes with it, or none was asked for. */
export function silentShareNote(
  { isOn, tracks }: Pick<OwnShare, 'isOn' | 'tracks'>,
  { quendleDesktop, navigator }: Window,
): string | null {
  if (!isOn || tracks.some(({ role }) => role === 'screen-audio')) return null;
  if (quendleDesktop) return SYSTEMS_WITH_SOUND.includes(quendleDesktop.platform) ? NO_SOUND : null;
  // a browser that can share the sound of a tab can also keep it silent here
  const sharesTabs = 'suppressLocalAudioPlayback' in navigator.mediaDevices.getSupportedConstraints();
  return sharesTabs ? NO_SOUND_OF_TAB : NO_SOUND_HERE;
}
