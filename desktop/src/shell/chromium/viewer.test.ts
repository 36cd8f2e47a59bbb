import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { findBrowser } from '../find-browser.mjs';
import type { PageRequest, Reply, Viewer } from '../shell.ts';
import type { Session } from './connection.ts';
import { type Engine, launchEngine } from './launch.ts';
import { openViewer } from './viewer.ts';

const URL = 'https://app.example/j/frame.html';
const PAGE = '<!doctype html><title>Film</title><script src="frame.js"></script>';
let folder: string;
let engine: Engine;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-viewer-'));
  engine = await launchEngine({
    program: findBrowser() as string,
    folder,
    origin: 'https://app.example',
    title: 'Test',
    bounds: {},
    maximized: false,
    headless: true,
    extraFlags: [],
  });
  // requests of the program's other windows are answered here, and none of a viewer's may arrive among them
  const { browser } = engine.connection;
  browser.on('Fetch.requestPaused', ({ requestId }) => {
    browser.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {}); // the request may be gone already
  });
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  });
});
afterAll(async () => {
  await engine.close();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

/** The open window. Each test has one at a time. */
let viewer: Viewer | undefined;
afterEach(async () => {
  viewer?.close();
  await expect.poll(pages).toEqual([]);
});

const pages = async () => {
  const { targetInfos } = await engine.connection.browser.send('Target.getTargets', { filter: [{ type: 'page' }] });
  return targetInfos.filter(({ url }) => !url.startsWith('data:'));
};
const open = async (script = '') => {
  const asked: PageRequest[] = [];
  viewer = await openViewer(engine.connection, {
    url: `${URL}#id=1`,
    title: 'Film',
    async answer(request): Promise<Reply> {
      asked.push(request);
      if (request.url === URL)
        return { status: 200, headers: { 'Content-Type': 'text/html' }, body: Buffer.from(PAGE) };
      if (request.url.endsWith('.js')) return { status: 200, headers: {}, body: Buffer.from(script) };
      const headers = { 'Access-Control-Allow-Origin': '*', 'Access-Control-Allow-Headers': '*' };
      return { status: 206, headers, body: Buffer.from('part') };
    },
  });
  const targetId = (await pages()).find(({ url }) => url !== 'about:blank')?.targetId as string;
  const { sessionId } = await engine.connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page: Session = engine.connection.session(sessionId);
  const evaluate = async (expression: string) => {
    const { result } = await page.send('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true });
    return result.value ?? result.description;
  };
  // the engine forgets a person's wish to close a window while it puts up the page
  await expect.poll(() => evaluate('document.readyState')).toBe('complete');
  return { asked, page, evaluate, targetId };
};

test('the program answers all requests of a viewer, with the range that its page asked for', async () => {
  const { asked, evaluate } = await open();
  const film = 'https://media.example/film';
  expect(await evaluate(`fetch('${film}', { headers: { Range: 'bytes=5-' } }).then((each) => each.text())`)).toBe(
    'part',
  );
  expect(asked).toContainEqual({ url: URL, method: 'GET' });
  expect(asked).toContainEqual({ url: film, method: 'GET', range: 'bytes=5-' });
});

test('a viewer’s page gets no permission, opens no window and leads nowhere else', async () => {
  const { asked, evaluate } = await open();
  const states = `Promise.all(['geolocation', 'notifications', 'camera'].map((name) => navigator.permissions.query({ name })))`;
  expect(await evaluate(`${states}.then((all) => all.map(({ state }) => state).join())`)).toBe('denied,denied,denied');
  await evaluate(`void open('about:blank')`);
  await expect.poll(pages).toHaveLength(1);
  await evaluate(`void (location.href = 'https://app.example/j/')`);
  expect(await evaluate(`new Promise((resolve) => setTimeout(resolve, 200)).then(() => location.href)`)).toBe(
    `${URL}#id=1`,
  );
  expect(asked).not.toContainEqual(expect.objectContaining({ url: 'https://app.example/j/' }));
});

test('a viewer tells when the person has closed it or its page has crashed, and leaves nothing behind', async () => {
  const heard: string[] = [];
  const { browser } = engine.connection;
  const contexts = async () => (await browser.send('Target.getBrowserContexts')).browserContextIds;
  for (const event of ['closed', 'gone'] as const) {
    const { page, targetId } = await open();
    viewer?.on(event, () => heard.push(event));
    if (event === 'closed') await browser.send('Target.closeTarget', { targetId });
    else page.send('Page.crash').catch(() => {}); // a crashed page does not answer
    await expect.poll(() => heard).toContain(event);
    viewer?.close();
  }
  await expect.poll(contexts).toEqual([]);
  expect(heard).toEqual(['closed', 'gone']);
});

test('a page that cannot be loaded opens no window', async () => {
  const answer = () => Promise.reject(new Error('no such file'));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(openViewer(engine.connection, { url: URL, title: '', answer })).rejects.toThrow('did not load');
  await expect.poll(pages).toEqual([]);
});
