import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { pictureExpiry, readPicture } from './picture-response.ts';

/** Fills an image with somebody's picture. For a `ref`. */
export type PersonPicture = (image: HTMLImageElement | null) => void;

export interface PeoplePictures {
  /** The same for the same address until `stop`. Null for an address that nobody should be asked at. */
  at(address: string): PersonPicture | null;
  /** What was loaded from there and is still good. Nobody is asked for it. */
  kept(address: string): Promise<Blob | null>;
  /** Told when there is one more. */
  onKept(listener: () => void): () => void;
  /** Whoever was here has gone: what is still loading for them is called off. */
  stop(): void;
  /** Also forgets what was loaded. */
  clear(): void;
}

export type PicturesNeeds = {
  readonly caches: CacheStorage;
  readonly clock: Clock;
  readonly load: typeof fetch;
  /** Gives a test that holds for as long as public servers may be asked without a break. */
  mayAsk(): () => boolean;
};

const CACHE = 'quendle-people-pictures-v1';
const EXPIRES = 'X-Quendle-Expires';
const MOST_KEPT = 64;
const LONGEST_WAIT_MS = 8000;

/**
 * People say themselves where their picture lies. Its server is asked once it can be seen, learns neither who looks nor where,
 * and is not asked again for some days.
 */
export function createPeoplePictures({ caches, clock, load, mayAsk }: PicturesNeeds): PeoplePictures {
  const pictures = new Map<string, PersonPicture>();
  /** Many images may want the same one. */
  let loading = new Map<string, Promise<Blob | null>>();
  let here = new AbortController();
  let cleared: Promise<unknown> = Promise.resolve();
  const isKept = createListeners('pictures of people');

  async function keep(address: string, picture: Blob, expires: number): Promise<void> {
    const headers = { 'Content-Type': picture.type, [EXPIRES]: String(expires) };
    const cache = await caches.open(CACHE);
    await cache.put(address, new Response(picture, { headers }));
    const kept = await cache.keys();
    await Promise.all(kept.slice(0, -MOST_KEPT).map((request) => cache.delete(request)));
    isKept.tell();
  }

  async function findKept(address: string): Promise<Blob | null> {
    await cleared;
    const kept = await (await caches.open(CACHE)).match(address);
    return kept && Number(kept.headers.get(EXPIRES)) > clock.nowMs() ? kept.blob() : null;
  }

  /** It is damaged. Its server may have a whole one by the next time. */
  const forget = (address: string) =>
    caches
      .open(CACHE)
      .then((cache) => cache.delete(address))
      .catch((error) => console.warn('A picture could not be forgotten:', error));

  async function fetchPicture(address: string, signal: AbortSignal): Promise<Blob | null> {
    const kept = await findKept(address);
    if (kept) return kept;
    const response = await load(address, {
      ...{ credentials: 'omit', referrerPolicy: 'no-referrer', redirect: 'error', cache: 'no-store' },
      headers: { Accept: 'image/*' },
      signal: AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]),
    });
    const picture = await readPicture(response);
    const expires = pictureExpiry(response.headers, clock.nowMs());
    if (picture && expires > clock.nowMs() && !signal.aborted) {
      await keep(address, picture, expires).catch((error) => console.warn('A picture could not be kept:', error));
    }
    return picture;
  }

  async function fill(image: HTMLImageElement, address: string): Promise<void> {
    const { signal } = here;
    const mayStillAsk = mayAsk();
    if (!image.isConnected || signal.aborted || !mayStillAsk()) return;
    const shared = loading;
    const picture = shared.get(address) ?? fetchPicture(address, signal).finally(() => shared.delete(address));
    shared.set(address, picture);
    // many servers show their pictures on pages, but give them to no script
    const blob = await picture.catch(() => null);
    // what was called off has not failed
    if (!image.isConnected || signal.aborted || !mayStillAsk()) return;
    if (!blob) {
      image.src = address;
      return;
    }
    const source = URL.createObjectURL(blob);
    const letGo = () => URL.revokeObjectURL(source);
    image.addEventListener('load', letGo, { once: true });
    image.addEventListener('error', letGo, { once: true });
    image.addEventListener('error', () => void forget(address), { once: true });
    image.src = source;
  }

  function stop(): void {
    here.abort();
    here = new AbortController();
    pictures.clear();
    loading = new Map();
  }

  return {
    at(address) {
      const known = pictures.get(address);
      if (known || !isPublic(address)) return known ?? null;
      const { signal } = here;
      const show: PersonPicture = (image) =>
        image && whenSeen(image, () => signal.aborted || void fill(image, address));
      pictures.set(address, show);
      return show;
    },
    kept: (address) => findKept(address).catch(() => null),
    onKept: isKept.add,
    stop,
    clear() {
      stop();
      cleared = caches.delete(CACHE).catch((error) => console.warn('Pictures could not be forgotten:', error));
    },
  };
}

function isPublic(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password } = new URL(address);
  return protocol === 'https:' && !username && !password;
}

function whenSeen(image: HTMLImageElement, act: () => void): void {
  const observer = new IntersectionObserver((entries) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
    observer.disconnect();
    act();
  });
  observer.observe(image);
}
