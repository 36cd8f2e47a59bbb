import type { LocalName, Rect } from '../shell.ts';

export type EngineOptions = {
  /** The engine's program. */
  readonly program: string;
  /** The folder where the engine keeps its storage. */
  readonly folder: string;
  /** The program's own origin: never looked up, because every request to it is answered from here. */
  readonly origin: string;
  readonly title: string;
  readonly bounds: Partial<Rect>;
  readonly maximized: boolean;
  readonly headless: boolean;
  /** Base64 SHA-256 of the public key of a certificate that counts as valid. */
  readonly trustedCertificate?: string;
  /** Names of servers on this computer. */
  readonly localNames?: readonly LocalName[];
  readonly extraFlags: readonly string[];
};

/** Hosts of the engine's maker, which it would call for updates, accounts, the time and hints. */
const NOWHERE = 'http://127.0.0.1:9/';

const OFF = [
  // past our answers it would load the page from the live site once a service worker is registered
  'ServiceWorkerAutoPreload',
  'NetworkTimeServiceQuerying',
  'OptimizationGuideModelDownloading',
  'OptimizationHintsFetching',
  'OptimizationHints',
  // these features write the addresses of pages to the disk
  'SegmentationPlatform',
  'SegmentationPlatformUkmEngine',
  // this feature stores a second copy of each window's state, under a key that is public
  'EncryptSessionStorage',
];

const FLAGS = [
  '--remote-debugging-pipe',
  '--class=quendle',
  '--no-first-run',
  '--test-type', // no warning bar about the flags below
  '--password-store=basic',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  `--component-updater=disable-background-downloads,url-source=${NOWHERE}`,
  `--gaia-url=${NOWHERE}`,
  `--disable-features=${OFF.join(',')}`,
  '--disable-blink-features=AutomationControlled',
  // peers in a call do not learn the addresses of the local network
  '--webrtc-ip-handling-policy=default_public_interface_only',
  // calls and rooms go on behind other windows
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
];

/** The engine's command line. Every user of the computer can read it, so it must never have a link or a secret. */
export function engineFlags(options: EngineOptions, isRoot: boolean): string[] {
  const { x, y, width, height } = options.bounds;
  return [
    ...FLAGS,
    `--user-data-dir=${options.folder}`,
    `--app=data:text/html,${encodeURIComponent(emptyPage(options.title))}`,
    // one flag for all: the engine heeds only the last
    `--host-resolver-rules=${[
      `MAP ${new URL(options.origin).hostname} ~NOTFOUND`,
      ...(options.localNames ?? []).flatMap(rulesTo),
    ].join(', ')}`,
    ...(width !== undefined && height !== undefined ? [`--window-size=${width},${height}`] : []),
    ...(x !== undefined && y !== undefined ? [`--window-position=${x},${y}`] : []),
    ...(options.maximized ? ['--start-maximized'] : []),
    ...(options.headless ? ['--headless', '--disable-gpu'] : []),
    ...(options.trustedCertificate ? [`--ignore-certificate-errors-spki-list=${options.trustedCertificate}`] : []),
    ...(process.platform === 'darwin' ? ['--use-mock-keychain'] : []), // otherwise the engine asks for the person's own keychain
    ...(isRoot ? ['--no-sandbox'] : []), // as root the engine starts only without a sandbox
    ...options.extraFlags,
  ];
}

/** Calls look a relay's name up with a dot at its end. */
const rulesTo = ({ name, port }: LocalName): readonly string[] => [
  ...(port === undefined ? [] : [`MAP ${name}:443 127.0.0.1:${port}`]),
  `MAP ${name} 127.0.0.1`,
  `MAP ${name}. 127.0.0.1`,
];

/** What the window shows until its page is there: the page's background, so that nothing flashes. */
const emptyPage = (title: string) =>
  `<title>${title}</title><body style="color-scheme:light dark;background:light-dark(#ffffff,#0f1215)">`;

/** Settings of the engine that have no flag. */
export const FIRST_PREFERENCES = {
  browser: { enable_spellchecking: false, custom_chrome_frame: false },
  spellcheck: { dictionaries: [] },
  download: { prompt_for_download: true },
  translate: { enabled: false },
  credentials_enable_service: false,
  history: { saving_disabled: true },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // Windows that the page writes itself may open late, and several at a time. What is granted over the pipe (`permissions.ts`) lets the page
  // believe that its storage lasts, and only this setting keeps the engine from removing it, keys and all, from a full disk.
  profile: { default_content_setting_values: { popups: 1, durable_storage: 1 } },
};
