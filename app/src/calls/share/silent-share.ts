import type { OwnShare } from './own-share.ts';

const NO_SOUND = 'No sound was captured. Check screen and system audio recording permissions, then restart sharing.';
const NO_SOUND_IN_BROWSER = 'No sound is shared. To share sound, share a browser tab and tick Share tab audio.';

/** Null while nothing is shared, or sound comes with it. */
export function silentShareNote(
  { isOn, tracks }: Pick<OwnShare, 'isOn' | 'tracks'>,
  isDesktop: boolean,
): string | null {
  if (!isOn || tracks.some(({ role }) => role === 'screen-audio')) return null;
  return isDesktop ? NO_SOUND : NO_SOUND_IN_BROWSER;
}
