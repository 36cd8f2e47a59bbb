import { ORIGIN } from '../../lib/config/endpoints.ts';

/** The page that shows one attachment, in a window of its own. */
export const ATTACHMENT_FRAME_URL = `${ORIGIN}/j/attachment-frame.html`;

/** The viewer's folder among the program's files. */
const FOLDER = 'desktop/attachment-viewer/';

const TYPES = new Map([
  ['/j/attachment-frame.html', 'text/html'],
  ['/j/attachment-frame.css', 'text/css'],
  ['/j/attachment-frame.js', 'text/javascript'],
]);

/** The viewer's file at an address; null when the address is refused, undefined when it is none of the viewer's. */
export function attachmentViewerAsset(
  address: string,
): { readonly name: string; readonly type: string } | null | undefined {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  const type = TYPES.get(url.pathname);
  if (!type) return undefined;
  const plain = url.origin === ORIGIN && url.username === '' && url.password === '' && url.search === '';
  return plain ? { name: FOLDER + url.pathname.slice('/j/'.length), type } : null;
}
