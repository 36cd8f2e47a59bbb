import { join } from 'node:path';
import { ORIGIN } from '../../lib/config/endpoints.ts';

export type ViewerFile = { readonly path: string; readonly type: string };

/** The page that shows one attachment, in a window of its own. */
export const ATTACHMENT_FRAME_URL = `${ORIGIN}/j/attachment-frame.html`;

const TYPES = new Map([
  ['/j/attachment-frame.html', 'text/html'],
  ['/j/attachment-frame.css', 'text/css'],
  ['/j/attachment-frame.js', 'text/javascript'],
]);

/** `folder` holds the viewer's three files. */
export function createAttachmentViewerFiles(folder: string) {
  /** The viewer's file at an address; null when the address is refused, undefined when it is none of the viewer's. */
  return function attachmentViewerAsset(address: string): ViewerFile | null | undefined {
    if (!URL.canParse(address)) return null;
    const url = new URL(address);
    const type = TYPES.get(url.pathname);
    if (!type) return undefined;
    const plain = url.origin === ORIGIN && url.username === '' && url.password === '' && url.search === '';
    return plain ? { path: join(folder, url.pathname.slice('/j/'.length)), type } : null;
  };
}
