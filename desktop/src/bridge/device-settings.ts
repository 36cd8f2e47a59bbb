export type DeviceSettingsNeeds = {
  readonly platform: string;
  /** The name of the person's desktop from the environment, such as `ubuntu:GNOME`. */
  readonly desktop: string | undefined;
  /** True once the program runs. */
  start(command: string, args: readonly string[]): Promise<boolean>;
  open(url: string): Promise<boolean>;
};

const PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';

const PAGES = new Map([
  [
    'darwin',
    new Map<unknown, string>([
      ['microphone', `${PRIVACY}Microphone`],
      ['camera', `${PRIVACY}Camera`],
      ['sound', 'x-apple.systempreferences:com.apple.Sound-Settings.extension'],
    ]),
  ],
  [
    'win32',
    new Map<unknown, string>([
      ['microphone', 'ms-settings:privacy-microphone'],
      ['camera', 'ms-settings:privacy-webcam'],
      ['sound', 'ms-settings:sound'],
    ]),
  ],
]);

/** Linux desktops have one page for microphone and speakers, and none for the camera. */
const LINUX_SOUND = [
  { desktop: 'gnome', command: 'gnome-control-center', args: ['sound'] },
  { desktop: 'kde', command: 'systemsettings', args: ['kcm_pulseaudio'] },
];

/** Opens the system's settings for a kind of device; false when there are none or they did not open. */
export function createDeviceSettings({ platform, desktop = '', start, open }: DeviceSettingsNeeds) {
  return async (kind: unknown): Promise<boolean> => {
    if (platform === 'linux') {
      const names = desktop.toLowerCase().split(':');
      const settings = LINUX_SOUND.find((each) => names.includes(each.desktop));
      if (!settings || (kind !== 'microphone' && kind !== 'sound')) return false;
      return start(settings.command, settings.args);
    }
    const page = PAGES.get(platform)?.get(kind);
    return page !== undefined && open(page);
  };
}
