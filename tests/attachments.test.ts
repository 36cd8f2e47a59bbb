import { randomBytes } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AttachmentWindows } from '../desktop/src/attachment-windows.ts';
import { ATTACHMENT_ORIGIN } from '../desktop/src/origin-policy.ts';
import { createPageFiles } from '../desktop/src/page-files.ts';
import { filesIn } from '../desktop/src/program-files.ts';
import type { AttachmentMetadata } from '../lib/desktop-bridge.ts';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../testing/test-shell.ts';

const MEGABYTE = 1024 * 1024;

const SECONDS = 400;
const RATE = 8000;

/** Added to the viewer's own script. The viewer may ask for nothing but its attachment, so it speaks by asking there. */
const TELL = `
const tell = (what) => { new Image().src = '${ATTACHMENT_ORIGIN}/' + what; };
const shown = document.querySelector('img, audio');
shown.addEventListener('load', () => tell('width-' + shown.naturalWidth));
shown.addEventListener('loadedmetadata', () => { shown.currentTime = ${SECONDS - 10}; });
shown.addEventListener('seeked', () => tell('second-' + shown.currentTime + '-of-' + shown.duration));
shown.addEventListener('error', () => tell('error'));
`;

let profile: string;
let program: TestShell;
let windows: AttachmentWindows;
let told: string[];

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quendle-attachments-'));
  program = await startTestShell({ profile });
  await program.main.load(`${TEST_ORIGIN}/j/`);
  told = [];
  const source = filesIn(join(import.meta.dirname, '../desktop/src'));
  const files = { read: (name: string) => source.read(name.replace('desktop/', '')) };
  windows = new AttachmentWindows({
    randomId: () => randomBytes(32).toString('hex'),
    answerPageRequest: createPageFiles({ files, loopbackSockets: false }).answerPageRequest,
    openViewer: (options) =>
      program.shell.openViewer({
        ...options,
        async answer(request) {
          told.push(request.url.slice(ATTACHMENT_ORIGIN.length + 1));
          const reply = await options.answer(request);
          return request.url.endsWith('.js') ? { ...reply, body: Buffer.from(`${reply.body}${TELL}`) } : reply;
        },
      }),
  });
});

afterEach(async () => {
  await program.close();
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('the viewer plays a recording from any second, shows a picture, and leaves nothing of them on the disk', async () => {
  const sign = randomBytes(16).toString('hex');
  const id = await write(recording(sign), { name: `${sign}.wav`, type: 'audio/wav', kind: 'audio' });
  await expect.poll(() => told).toContain(`second-${SECONDS - 10}-of-${SECONDS}`);

  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="321" height="9"><title>${sign}</title></svg>`;
  await write(Buffer.from(picture), { name: `${sign}.svg`, type: 'image/svg+xml', kind: 'image' });
  await expect.poll(() => told).toContain('width-321');

  const replaced = new Promise<void>((resolve) => program.main.on('document', resolve));
  await program.evaluate('void setTimeout(() => location.reload())');
  await replaced;
  expect(windows.closeOwner(program.main), 'the reload has closed them').toBe(0);
  await program.close();
  const files = (await readdir(profile, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  expect(files.length).toBeGreaterThan(0);
  for (const { parentPath, name } of files) {
    const content = await readFile(join(parentPath, name));
    expect([name, content.includes(sign), content.includes(id)]).toEqual([name, false, false]);
  }
});

test('Escape closes the viewer', async () => {
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="321" height="9" />';
  const id = await write(Buffer.from(picture), { name: 'a.svg', type: 'image/svg+xml', kind: 'image' });
  await expect.poll(() => told).toContain('width-321');
  const { send } = program.page;
  const viewer = async () => (await send('Target.getTargets')).targetInfos.find(({ url }) => url.includes(id));
  const { sessionId } = await send('Target.attachToTarget', { targetId: (await viewer())?.targetId ?? '' });
  const params = { type: 'keyDown', key: 'Escape' };
  const message = JSON.stringify({ id: 1, method: 'Input.dispatchKeyEvent', params });
  await send('Target.sendMessageToTarget', { sessionId, message });
  await expect.poll(viewer).toBeUndefined();
});

/** Writes as the page does, and gives the id. */
async function write(content: Buffer, metadata: Omit<AttachmentMetadata, 'size'>): Promise<string> {
  const id = (await windows.begin(program.main, { ...metadata, size: content.length })) as string;
  for (let at = 0; at < content.length; at += MEGABYTE) {
    expect(windows.write(program.main, id, content.subarray(at, at + MEGABYTE), false)).toBe(true);
  }
  expect(windows.write(program.main, id, new Uint8Array(), true)).toBe(true);
  return id;
}

/** Eight bits a sample and one channel: longer than what a player is given at once. */
function recording(noise: string): Buffer {
  const size = SECONDS * RATE;
  const number = (value: number) => Buffer.from(Uint32Array.of(value).buffer);
  const format = [16, 0x00010001, RATE, RATE, 0x00080001].map(number);
  const start = [Buffer.from('RIFF'), number(36 + size), Buffer.from('WAVEfmt '), ...format];
  return Buffer.concat([...start, Buffer.from('data'), number(size), Buffer.alloc(size, noise)]);
}
