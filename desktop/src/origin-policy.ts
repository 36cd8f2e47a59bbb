import type { Protocol } from 'devtools-protocol';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { normaliseLightningAddress } from '../../lib/lightning-address.ts';

type Permissions = readonly Protocol.Browser.PermissionType[];

/** The origin of attachments in viewer windows. No such host exists: the desktop process answers for it. */
export const ATTACHMENT_ORIGIN = 'https://attachment.invalid';

/**
 * The permissions that the page has without a question, by the engine's names. All others are denied, reading the clipboard too.
 */
export const allowedPermissions = [
  'audioCapture',
  'videoCapture',
  'displayCapture',
  'notifications',
  'clipboardSanitizedWrite',
  'speakerSelection',
  // The page is told that its storage lasts. A setting of the engine makes it so (`FIRST_PREFERENCES`).
  'durableStorage',
  // Every website has this one: the screen stays on during a call.
  'wakeLockScreen',
] as const satisfies Permissions;

/**
 * The engine grants to an origin, its frames included. This header takes from every other document what only the chat
 * page may have.
 */
export const FRAME_PERMISSIONS_POLICY = [
  'camera',
  'microphone',
  'display-capture',
  'local-network-access',
  'local-network',
  'loopback-network',
]
  .map((feature) => `${feature}=()`)
  .join(', ');

export const { HOME, isAppUrl, appContentPolicy } = createOriginPolicy(ORIGIN);

/** `origin`: that of the pages. */
export function createOriginPolicy(origin: string) {
  const home = `${origin}/j/`;
  const pagePolicy = contentPolicy({
    'default-src': "'self'",
    'script-src': `${home} 'wasm-unsafe-eval'`,
    'style-src': "'self' 'unsafe-inline'",
    'img-src': "'self' data: blob: https:",
    'media-src': "'self' blob: mediastream:",
    'connect-src': "'self' wss: https:",
    'worker-src': home,
    'font-src': "'self'",
    'object-src': "'none'",
    'base-uri': "'none'",
    'form-action': "'none'",
    'frame-src': `${home}plosket/ ${home}attachment-frame.html`,
    'frame-ancestors': "'none'",
  });
  const boardsPolicy = pagePolicy.replace("frame-ancestors 'none'", "frame-ancestors 'self'");
  const attachmentPolicy = contentPolicy({
    'default-src': "'none'",
    'script-src': `${home}attachment-frame.js`,
    'style-src': `${home}attachment-frame.css`,
    'img-src': ATTACHMENT_ORIGIN,
    'media-src': ATTACHMENT_ORIGIN,
    'connect-src': "'none'",
    'object-src': "'none'",
    'base-uri': "'none'",
    'form-action': "'none'",
    'frame-src': "'none'",
    'frame-ancestors': "'self'",
  });

  /** True for the address of the chat page, with any query and fragment. */
  function isAppUrl(value: string): boolean {
    const url = parse(value);
    return url?.origin === origin && url.pathname === '/j/' && !hasLogin(url);
  }

  /** The content policy under which a page of the program runs. */
  function appContentPolicy(value: string): string {
    const url = parse(value);
    if (url?.origin !== origin) return pagePolicy;
    if (url.pathname === '/j/attachment-frame.html' && !hasLogin(url)) return attachmentPolicy;
    return url.pathname.startsWith('/j/plosket/') ? boardsPolicy : pagePolicy;
  }

  return { HOME: home, isAppUrl, appContentPolicy };
}

/** An empty window is one that the page writes itself; any other address is a link for the browser. */
export const windowOpenAction = (value: string): 'own-window' | 'external' =>
  value === '' || value === 'about:blank' ? 'own-window' : 'external';

/** Whether an address may be offered to the person's browser. */
export function isExternalUrl(value: string): boolean {
  const url = parse(value);
  // the person's wallet opens such an address, and any other text in it could ask for a payment
  if (url?.protocol === 'lightning:')
    return normaliseLightningAddress(url.pathname) === value.slice('lightning:'.length);
  return url !== null && ['https:', 'http:', 'mailto:'].includes(url.protocol) && !hasLogin(url);
}

const parse = (value: string) => (URL.canParse(value) ? new URL(value) : null);

const hasLogin = (url: URL) => url.username !== '' || url.password !== '';

function contentPolicy(directives: Readonly<Record<string, string>>): string {
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources}`)
    .join('; ');
}
