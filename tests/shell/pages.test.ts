import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestShell, TEST_ORIGIN } from '../../testing/test-shell.ts';

test('the shipped page shows after a restart too, with a service worker and a live site on the same address', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-profile-'));
  const asked: string[] = [];
  const site = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.setHeader('Content-Type', 'text/html').end('<title>The live site</title>');
  });
  await new Promise<void>((resolve) => void site.listen(0, '127.0.0.1', resolve));
  onTestFinished(async () => {
    site.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  const origin = `http://localhost:${(site.address() as AddressInfo).port}`;
  const start = () =>
    startTestShell({
      profile,
      origin,
      preload: 'window.bridge = true',
      pages: {
        '/j/': '<title>Shipped</title>',
        '/j/worker.js': `importScripts('/j/part.js');
          oninstall = () => skipWaiting();
          onactivate = () => clients.claim();
          onfetch = (event) => event.respondWith(fetch(event.request))`,
        '/j/part.js': '',
      },
    });

  const first = await start();
  await first.main.load(`${origin}/j/`);
  const register = `navigator.serviceWorker.register('/j/worker.js')
    .then(() => navigator.serviceWorker.ready)
    .then(({ active }) => { localStorage.kept = 'kept'; return active.scriptURL; })`;
  expect(await first.evaluate(register)).toBe(`${origin}/j/worker.js`);
  await first.close();

  const second = await start();
  await second.main.load(`${origin}/j/`);
  const shown = '[document.title, localStorage.kept, window.bridge, Boolean(navigator.serviceWorker.controller)]';
  expect(await second.evaluate(shown)).toEqual(['Shipped', 'kept', true, true]);
  await second.close();
  expect(asked).toEqual([]);
});

test('files that are not shipped come from the live site, but never as a page', async () => {
  const site = createServer((request, response) => {
    const { url: path, headers } = request;
    let body = '';
    request.on('data', (part) => {
      body += part;
    });
    request.on('end', () => {
      const { authorization, 'content-type': type } = headers;
      response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ path, authorization, type, body }));
    });
  });
  await new Promise<void>((resolve) => void site.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void site.close());
  const origin = `http://localhost:${(site.address() as AddressInfo).port}`;
  const outside: string[] = [];
  const shell = await startTestShell({
    origin,
    rules: {
      async answer({ url }) {
        if (new URL(url).pathname !== '/j/') return 'network';
        return { status: 200, headers: { 'Content-Type': 'text/html' }, body: new TextEncoder().encode('Shipped') };
      },
      outside: (url) => void outside.push(url),
    },
  });
  await shell.main.load(`${origin}/j/`);
  expect(await shell.evaluate(`fetch('/notes.json?1').then((reply) => reply.json())`)).toEqual({
    path: '/notes.json?1',
    body: '',
  });
  const call = `fetch('/call', { method: 'POST', body: '{}', headers: { Authorization: 'Nostr abc', 'Content-Type': 'application/json' } })`;
  expect(await shell.evaluate(`${call}.then((reply) => reply.json())`)).toEqual({
    path: '/call',
    authorization: 'Nostr abc',
    type: 'application/json',
    body: '{}',
  });
  await shell.evaluate(`location.href = '/report/'; 0`);
  await expect.poll(() => outside).toEqual([`${origin}/report/`]);
  expect(await shell.evaluate('document.body.textContent')).toBe('Shipped');
  await shell.close();
});

test('a page that does not exist counts as a failure', async () => {
  const shell = await startTestShell();
  await expect(shell.main.load(`${TEST_ORIGIN}/j/gone`)).rejects.toThrow('The page did not load (status 404)');
  await shell.close();
});

test('a picture from outside is shown, and refused when its server goes on sending others in its place', async () => {
  const picture = await readFile(new URL('../../web/public/chat-art/laugh.png', import.meta.url));
  const site = createServer(({ url }, response) => {
    if (url === '/still') return void response.setHeader('Content-Type', 'image/png').end(picture);
    response.setHeader('Content-Type', 'Multipart/X-Mixed-Replace; boundary=next');
    response.write(Buffer.concat([Buffer.from('--next\r\nContent-Type: image/png\r\n\r\n'), picture]));
    response.write('\r\n--next\r\n');
  });
  await new Promise<void>((resolve) => void site.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    site.closeAllConnections();
    site.close();
  });
  const host = `http://localhost:${(site.address() as AddressInfo).port}`;
  const shell = await startTestShell({ grantLocalNetwork: true });
  await shell.main.load(`${TEST_ORIGIN}/j/`);
  const show = (path: string) =>
    shell.evaluate(`new Promise((resolve) => {
      const image = new Image();
      image.onload = () => resolve('shown');
      image.onerror = () => resolve('refused');
      image.src = '${host}/${path}';
    })`);
  expect([await show('still'), await show('moving')]).toEqual(['shown', 'refused']);
  await shell.close();
});

test.runIf(process.platform === 'linux')('times stand in the form of the person’s region, in all windows', async () => {
  vi.stubEnv('LC_ALL', 'de_DE.UTF-8');
  onTestFinished(() => void vi.unstubAllEnvs());
  const shell = await startTestShell();
  const time = `new Date(2026, 0, 2, 19, 5).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })`;
  const times = () => shell.evaluate(`[${time}, open('').eval("${time}")]`);
  await shell.main.load(`${TEST_ORIGIN}/j/`);
  expect(await times()).toEqual(['19:05', '19:05']);
  shell.page.send('Page.crash').catch(() => {}); // a crashed page does not answer
  await expect.poll(() => times().catch(() => null)).toEqual(['19:05', '19:05']);
  await shell.close();
});
