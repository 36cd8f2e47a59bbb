import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';

export type DeviceKind = 'microphone' | 'camera' | 'sound';

/** What somebody can do, on their own system, when access to a device was refused. */
export type DeviceAccess = {
  help(kind: DeviceKind): string;
  /** Opens the system's settings for it. Null where there are none that could be opened. */
  settings(kind: DeviceKind): (() => void) | null;
};

const CAMERA_ON_LINUX =
  'Check the camera’s privacy switch and desktop privacy settings. Close other camera apps, then check again.';
const SOUND_ON_LINUX =
  'In Sound settings, check the input device and microphone mute. If the desktop has microphone privacy controls, check those too.';

export function deviceAccess(
  desktop: Pick<QuendleDesktop, 'platform' | 'openDeviceSettings'> | undefined,
): DeviceAccess {
  const isLinux = desktop?.platform === 'linux';
  return {
    help(kind) {
      if (!desktop) {
        return `Open the site permissions beside the browser address. Allow the ${kind} for this site, then return and check again.`;
      }
      if (isLinux) return kind === 'camera' ? CAMERA_ON_LINUX : SOUND_ON_LINUX;
      return `In system privacy settings, allow Quendle to use the ${kind}, then return and check again.`;
    },
    settings(kind) {
      if (!desktop || (isLinux && kind === 'camera')) return null;
      return () => void desktop.openDeviceSettings(kind);
    },
  };
}
