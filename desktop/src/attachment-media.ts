import { type AttachmentStream, parseAttachmentRange } from './attachment-stream.ts';
import { ATTACHMENT_ORIGIN } from './origin-policy.ts';
import type { PageRequest, Reply } from './shell/shell.ts';

/** The engine is handed a reply in one piece. A player asks for what follows, so a short one plays and seeks sooner. */
const LONGEST_SPAN = 1024 * 1024;

/** A message of 100 MiB ends the engine and every window with it, and bytes grow by a third on their way. */
export const LONGEST_REPLY = 72 * 1024 * 1024;

export const attachmentAddress = (id: string) => `${ATTACHMENT_ORIGIN}/${id}`;

/** Answers the one media address of a viewer window, as soon as all of the attachment has arrived. */
export async function answerMedia(stream: AttachmentStream, request: PageRequest): Promise<Reply> {
  const { url, method, range } = request;
  if (method !== 'GET' && method !== 'HEAD') return text(405, 'Method not allowed');
  if (url !== attachmentAddress(stream.id) || !(await stream.ready()) || !stream.active) return text(410, 'Gone');

  const { size, type } = stream.metadata;
  const asked = parseAttachmentRange(range, size);
  if (!asked) {
    const headers = { 'Content-Range': `bytes */${size}`, 'Cache-Control': 'no-store' };
    return text(416, 'Range not satisfiable', headers);
  }
  const { start } = asked;
  // The engine asks for no further part of a picture, which it requests without a range: so that comes whole or not at all.
  const end = range === undefined ? asked.end : Math.min(asked.end, start + LONGEST_SPAN - 1);
  if (end - start >= LONGEST_REPLY) return text(413, 'Too large');
  const views = stream.range(start, end);
  if (!views) return text(410, 'Gone');
  return {
    status: range === undefined ? 200 : 206,
    headers: {
      'Content-Type': type,
      'Content-Length': String(end - start + 1),
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      'Cross-Origin-Resource-Policy': 'cross-origin',
      ...(range !== undefined && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    },
    ...(method === 'GET' && { body: Buffer.concat(views) }),
  };
}

const text = (status: number, body: string, headers: Reply['headers'] = {}): Reply => ({
  status,
  headers,
  body: Buffer.from(body),
});
