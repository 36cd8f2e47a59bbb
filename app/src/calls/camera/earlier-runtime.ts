import { toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { WorkerEvent, WorkerScope } from '../../notifications/worker-scope.ts';
import { files } from './worker/camera-runtime-pin.json' with { type: 'json' };

const CAMERA_RUNTIME_CACHE = 'quendle-camera-runtime-v1';

type FetchEvent = WorkerEvent & { readonly request: Request; respondWith(reply: Promise<Response>): void };

/**
 * A page that somebody installed long ago has the camera's files under their plain names. They go on serving without a network,
 * under their digests: so only what is still wanted is ever found.
 */
export function keepEarlierRuntime(scope: WorkerScope, caches: CacheStorage): void {
  const vision = `${scope.registration.scope}camera-vision/`;

  async function copy(): Promise<void> {
    const earlier = `workbox-precache-v2-${scope.registration.scope}`;
    if (!(await caches.has(earlier))) return;
    const [from, to] = await Promise.all([caches.open(earlier), caches.open(CAMERA_RUNTIME_CACHE)]);
    for (const request of await from.keys()) {
      const { origin, pathname } = new URL(request.url);
      const name = Object.keys(files).find((each) => origin + pathname === vision + each);
      const reply = name ? await from.match(request) : null;
      if (!reply?.ok) continue;
      const digest = toHex(sha256(new Uint8Array(await reply.clone().arrayBuffer())));
      await to.put(`${vision}runtime/${digest}/${name}`, reply);
    }
  }

  scope.addEventListener('install', (event) => (event as WorkerEvent).waitUntil(copy()));
  scope.addEventListener('fetch', (event) => {
    const { request } = event as FetchEvent;
    if (!request.url.startsWith(`${vision}runtime/`)) return;
    const kept = caches.match(request, { cacheName: CAMERA_RUNTIME_CACHE }).catch(() => undefined);
    (event as FetchEvent).respondWith(kept.then((reply) => reply ?? fetch(request)));
  });
}
