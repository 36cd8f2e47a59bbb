import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appContentPolicy, HOME } from './origin-policy.ts';
import { createPageFiles, type PageFilesNeeds } from './page-files.ts';
import { filesIn } from './program-files.ts';
import type { Reply } from './shell/shell.ts';

let top: string;

beforeAll(async () => {
  top = await mkdtemp(join(tmpdir(), 'quendle-pages-'));
  const shipped = [
    'index.html',
    'sw.js',
    'workbox-1.js',
    'whats-new.json',
    'assets/index-BeK4_xQ2.js',
    'a b.webp',
    'plosket/index.html',
  ];
  const viewer = 'desktop/attachment-viewer/attachment-frame.html';
  for (const name of [...shipped.map((each) => `web/${each}`), 'package.json', 'web-old/index.html', viewer]) {
    await mkdir(dirname(join(top, name)), { recursive: true });
    await writeFile(join(top, name), name);
  }
  await symlink(join(top, 'package.json'), join(top, 'web/outside.json'));
});

afterAll(() => rm(top, { recursive: true, maxRetries: 5 }));

const ask = (address: string, { method = 'GET', ...needs }: Partial<Request> = {}) =>
  createPageFiles({ files: filesIn(top), loopbackSockets: false, ...needs })
    // Addresses count from the page.
    .answerPageRequest({ url: URL.canParse(address) ? address : HOME + address, method });

type Request = PageFilesNeeds & { method: string };

const read = (reply: Reply | 'network') =>
  reply === 'network' ? reply : `${reply.status} ${new TextDecoder().decode(reply.body)}`;

test.each([
  ['', '200 web/index.html'],
  ['?x=1', '200 web/index.html'],
  ['a%20b.webp', '200 web/a b.webp'],
  ['whats-new.json', '200 web/whats-new.json'],
  ['whats-new.json?update', 'network'],
  ['whats-new.json?update=1', 'network'],
  ['index.html?update', '200 web/index.html'],
  [new URL('/other', HOME).href, 'network'],
  ['https://a.example/j/index.html', 'network'],
])('the address "%s" gives %s', async (address, answer) => {
  expect(read(await ask(address))).toBe(answer);
});

test.each([
  '%2e%2e%2fpackage.json',
  '%2e%2e%2fweb-old%2findex.html',
  'assets/..%2f..%2fpackage.json',
  '%2Fetc%2Fpasswd',
  'a%5Cb',
  '%00',
  '%zz',
  'sw.js',
  '.%2fsw.js',
  'workbox-1.js',
  'outside.json',
  'missing.js',
  'assets/',
])('%s is not found', async (address) => {
  expect(read(await ask(address))).toBe('404 Not found');
});

test('files are only read: HEAD gives no body, and other methods find nothing', async () => {
  expect(read(await ask('', { method: 'HEAD' }))).toBe('200 ');
  expect(read(await ask('missing.js', { method: 'HEAD' }))).toContain('404');
  expect(read(await ask('', { method: 'POST' }))).toBe('404 Not found');
});

test('an asset that carries its hash is kept for a year, everything else is asked for anew', async () => {
  const asset = 'assets/index-BeK4_xQ2.js';
  const headers = {
    'Content-Type': 'text/javascript',
    'Content-Security-Policy': appContentPolicy(HOME),
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'public, max-age=31536000, immutable',
  };
  expect(await ask(asset)).toMatchObject({ headers });
  expect(await ask(`${asset}?x`)).toMatchObject({ headers: { ...headers, 'Cache-Control': 'no-store' } });
  expect(await ask('')).toMatchObject({ headers: { 'Content-Type': 'text/html', 'Cache-Control': 'no-store' } });
});

test('a document in a frame loses the camera and the local network, not the clipboard', async () => {
  const policyOf = async (address: string) => ((await ask(address)) as Reply).headers['Permissions-Policy'];
  expect(await policyOf('?x=1')).toBeUndefined();
  expect(await policyOf('plosket/index.html')).toMatch(/^camera=\(\), microphone=\(\), .*loopback-network=\(\)$/);
  expect(await policyOf('plosket/index.html')).not.toContain('clipboard');
});

test("the viewer's addresses are answered from its own files, and refused in any other form", async () => {
  const reply = await ask('attachment-frame.html', { loopbackSockets: true });
  expect(read(reply)).toBe('200 desktop/attachment-viewer/attachment-frame.html');
  expect(reply).toMatchObject({
    headers: {
      'Content-Type': 'text/html',
      'Content-Security-Policy': appContentPolicy(`${HOME}attachment-frame.html`),
      'Cache-Control': 'no-store',
    },
  });
  expect(read(await ask('https://a.example/j/attachment-frame.html'))).toContain('404');
});

test('a run may name its own servers, and reach those on this computer', async () => {
  const endpoints = { relays: ['wss://127.0.0.1:4869/'], fileServers: [] };
  expect(read(await ask('endpoints.json'))).toBe('404 Not found');
  const reply = await ask('endpoints.json', { endpoints, loopbackSockets: true });
  expect(read(reply)).toBe(`200 ${JSON.stringify(endpoints)}`);
  const policy = (reply as Reply).headers['Content-Security-Policy'];
  expect(policy).toContain("; connect-src ws://127.0.0.1:* 'self' wss: https:; ");
});
