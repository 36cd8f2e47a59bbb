import { afterEach, expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { WorkerScope } from '../../notifications/worker-scope.ts';
import { keepEarlierRuntime } from './earlier-runtime.ts';

const SCOPE = `${location.origin}/j/`;
const EARLIER = `workbox-precache-v2-${SCOPE}`;
const FILE = 'litert_wasm_internal.js';

afterEach(async () => {
  for (const name of await caches.keys()) await caches.delete(name);
});

/** A worker that is being installed. Gives what it answers, and null where it lets the page ask the network. */
async function install() {
  const target = new EventTarget();
  const scope = {
    registration: { scope: SCOPE },
    addEventListener: target.addEventListener.bind(target),
  } as unknown as WorkerScope;
  keepEarlierRuntime(scope, caches);
  const send = async (type: string, more: object = {}) => {
    let promise: Promise<unknown> | null = null;
    const take = (given: Promise<unknown>) => {
      promise = given;
    };
    target.dispatchEvent(Object.assign(new Event(type), { waitUntil: take, respondWith: take, ...more }));
    return promise as Promise<unknown> | null;
  };
  await send('install');
  return async (url: string) => {
    const reply = (await send('fetch', { request: new Request(url) })) as Response | null;
    return reply && (await reply.text());
  };
}

test('an installed page keeps the camera’s files that it had, under what is in them', async () => {
  const earlier = await caches.open(EARLIER);
  await earlier.put(`${SCOPE}camera-vision/${FILE}?__WB_REVISION__=1`, new Response('runtime'));
  await earlier.put(`${SCOPE}index.html`, new Response('page'));
  const ask = await install();
  const digest = toHex(sha256(new TextEncoder().encode('runtime')));
  expect(await ask(`${SCOPE}camera-vision/runtime/${digest}/${FILE}`)).toBe('runtime');
  expect(await ask(`${SCOPE}index.html`)).toBe(null);
  expect((await (await caches.open('quendle-camera-runtime-v1')).keys()).length).toBe(1);
});

test('where there is no such page, nothing is kept', async () => {
  await install();
  expect(await caches.keys()).toEqual([]);
});
