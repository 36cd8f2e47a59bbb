/*
 * Checks how requests for an attachment are answered from an `AttachmentStream`: whole, by span,
 * in pieces, or with a refusal. `filled` gives a stream that has all its bytes, together with the
 * content to compare; the last test writes by hand to see what happens before the end.
 */
import { expect, test } from 'vitest';
import { answerMedia, attachmentAddress, LONGEST_REPLY } from './attachment-media.ts';
import { AttachmentStream } from './attachment-stream.ts';

const id = 'ab'.repeat(32);
const url = attachmentAddress(id);
const MEGABYTE = 1024 * 1024;

function filled(size: number) {
  const stream = new AttachmentStream(id, { name: 'clip', type: 'video/mp4', kind: 'video', size });
  // The pattern is 251 bytes long, which does not divide a megabyte, so a piece from a megabyte
  // too early or too late would have other bytes.
  const content = Buffer.alloc(
    size,
    Uint8Array.from({ length: 251 }, (_, i) => i),
  );
  // The second argument marks the last piece. For 1000 bytes that is already the first, as 0 +
  // 1048576 reaches the size.
  for (let at = 0; at < size; at += MEGABYTE) stream.write(content.subarray(at, at + MEGABYTE), at + MEGABYTE >= size);
  return { stream, content };
}

const common = {
  'Content-Type': 'video/mp4',
  'Accept-Ranges': 'bytes',
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
  'Cross-Origin-Resource-Policy': 'cross-origin',
};

test('an attachment is answered whole or by the span that was asked for', async () => {
  const { stream, content } = filled(1000);
  const whole = { ...common, 'Content-Length': '1000' };
  expect(await answerMedia(stream, { url, method: 'GET' })).toEqual({
    status: 200,
    headers: whole,
    body: Buffer.from(content),
  });
  expect(await answerMedia(stream, { url, method: 'HEAD' })).toEqual({ status: 200, headers: whole });
  // The span ends beyond the content and is cut to its last byte: 990 to 999, ten bytes.
  expect(await answerMedia(stream, { url, method: 'GET', range: 'bytes=990-5000' })).toEqual({
    status: 206,
    headers: { ...common, 'Content-Length': '10', 'Content-Range': 'bytes 990-999/1000' },
    body: Buffer.from(content.subarray(990)),
  });
});

test('a long span comes in pieces, a picture in one', async () => {
  const { stream, content } = filled(5 * MEGABYTE);
  const pieces: Uint8Array[] = [];
  for (let at = 0; at < content.length; ) {
    const { status, headers, body } = await answerMedia(stream, { url, method: 'GET', range: `bytes=${at}-` });
    const length = body?.length ?? 0;
    expect(status).toBe(206);
    // Also keeps the loop from running forever, as `at` moves on by this length.
    expect(length).toBeGreaterThan(0);
    expect(length).toBeLessThan(content.length);
    expect(headers['Content-Range']).toBe(`bytes ${at}-${at + length - 1}/${content.length}`);
    pieces.push(body as Uint8Array);
    at += length;
  }
  expect(Buffer.concat(pieces).equals(content)).toBe(true);
  expect((await answerMedia(stream, { url, method: 'GET' })).body?.length).toBe(content.length);
});

test('a reply that is too large for the engine is refused', async () => {
  const { stream } = filled(LONGEST_REPLY + 1);
  expect((await answerMedia(stream, { url, method: 'GET' })).status).toBe(413);
  // The same content can still be had by span, because a reply then carries only a piece.
  expect((await answerMedia(stream, { url, method: 'GET', range: 'bytes=0-' })).status).toBe(206);
});

// A query or another id makes it a different address, which is gone. An empty range is not the
// same as none: it is refused, not answered with the whole.
test.each([
  [{ url, method: 'POST' }, 405, 'Method not allowed', {}],
  [{ url: `${url}?x`, method: 'GET' }, 410, 'Gone', {}],
  [{ url: attachmentAddress('cd'.repeat(32)), method: 'GET' }, 410, 'Gone', {}],
  [
    { url, method: 'GET', range: '' },
    416,
    'Range not satisfiable',
    { 'Content-Range': 'bytes */1000', 'Cache-Control': 'no-store' },
  ],
])('%o is refused with %i', async (request, status, text, headers) => {
  const reply = await answerMedia(filled(1000).stream, request);
  expect({ ...reply, body: String(reply.body) }).toEqual({ status, headers, body: text });
});

test('a request waits for the last byte, and ends when the attachment does', async () => {
  const settled: number[] = [];
  const started = () => {
    const stream = new AttachmentStream(id, { name: 'clip', type: 'video/mp4', kind: 'video', size: 2 });
    const reply = answerMedia(stream, { url, method: 'GET' });
    void reply.then(({ status }) => settled.push(status));
    stream.write(Uint8Array.of(1), false);
    return { stream, reply };
  };
  const [sent, dropped] = [started(), started()];
  // Gives a reply that came too early the time to show up in `settled`.
  await new Promise(setImmediate);
  expect(settled).toEqual([]);
  sent.stream.write(Uint8Array.of(2), true);
  dropped.stream.invalidate();
  expect((await sent.reply).body).toEqual(Buffer.of(1, 2));
  expect((await dropped.reply).status).toBe(410);
});
