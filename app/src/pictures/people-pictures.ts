import type { FunctionComponent } from 'preact';
import type { Clock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { whenSeen } from '../../../lib/ui/when-seen.ts';
import type { KeptPictures } from './kept-pictures.ts';
import { pictureExpiry, readPicture } from './picture-response.ts';

/** Fills an image with a person’s picture. For a `ref`. */
export type PersonPicture = ((image: HTMLImageElement | null) => void) & { readonly Ring?: PictureRing | undefined };

/** What lies around the picture of some people. */
export type PictureRing = FunctionComponent<{ readonly pubkey: string }>;

export interface PeoplePictures {
  /** The picture at an address: the same function until `stop`. Null for an address that must not be asked. */
  at(address: string): PersonPicture | null;
  /** The kept picture of an address, if it is still good. No server is asked for it. */
  kept(address: string): Promise<Blob | null>;
  /** Told when there is one more. */
  onKept(listener: () => void): () => void;
  /** Calls off what is still loading, because the person has signed out. */
  stop(): void;
  /** Calls off what is still loading, and forgets what was loaded. */
  clear(): void;
}

export type PicturesNeeds = {
  readonly kept: KeptPictures;
  readonly clock: Clock;
  readonly load: typeof fetch;
  /** Gives a test that holds for as long as public servers may be asked without a break. */
  mayAsk(): () => boolean;
  readonly Ring?: PictureRing | undefined;
};

const LONGEST_WAIT_MS = 8000;

/**
 * People say themselves where their picture lies. Its server is asked once it can be seen, learns neither who looks nor where,
 * and is not asked again for some days.
 */
export function createPeoplePictures({ kept, clock, load, mayAsk, Ring }: PicturesNeeds): PeoplePictures {
  const pictures = new Map<string, PersonPicture>();
  /** Many images may want the same one. */
  let loading = new Map<string, Promise<Blob | null>>();
  /** Addresses whose servers never stopped sending. They are not asked again before the next start. */
  const endless = new Set<string>();
  let here = new AbortController();
  let cleared: Promise<unknown> = Promise.resolve();
  const isKept = createListeners('pictures of people');

  async function findKept(address: string): Promise<Blob | null> {
    await cleared;
    return kept.get(address, clock.nowMs());
  }

  /** It is damaged. Its server may have a whole one by the next time. */
  const forget = (address: string) =>
    kept.forget(address).catch((error) => console.warn('A picture could not be forgotten:', error));

  async function fetchPicture(address: string, signal: AbortSignal): Promise<Blob | null> {
    const found = await findKept(address).catch(() => null);
    if (found) return found;
    const response = await load(address, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      redirect: 'error',
      cache: 'no-store',
      headers: { Accept: 'image/*' },
      signal: AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]),
    });
    const picture = await readPicture(response);
    const expires = pictureExpiry(response.headers, clock.nowMs());
    if (picture && expires > clock.nowMs() && !signal.aborted) {
      await kept
        .keep(address, picture, expires)
        .then(isKept.tell)
        .catch((error) => console.warn('A picture could not be kept:', error));
    }
    return picture;
  }

  /** Many servers show their pictures on pages, but give them to no script. The engine would take any amount of that. */
  function showFrom(address: string, image: HTMLImageElement): void {
    if (endless.has(address)) return;
    const stopWaiting = clock.later(() => {
      // it may show another one by now
      if (image.getAttribute('src') !== address) return;
      endless.add(address);
      image.removeAttribute('src');
    }, LONGEST_WAIT_MS);
    for (const end of ['load', 'error']) image.addEventListener(end, stopWaiting, { once: true });
    image.src = address;
  }

  async function fill(image: HTMLImageElement, address: string): Promise<void> {
    const { signal } = here;
    const mayStillAsk = mayAsk();
    if (!image.isConnected || signal.aborted || !mayStillAsk()) return;
    const shared = loading;
    const picture = shared.get(address) ?? fetchPicture(address, signal).finally(() => shared.delete(address));
    shared.set(address, picture);
    const blob = await picture.catch(() => null);
    // what was called off has not failed
    if (!image.isConnected || signal.aborted || !mayStillAsk()) return;
    if (!blob) return showFrom(address, image);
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
      const show = (image: HTMLImageElement | null) =>
        image && whenSeen(image, () => signal.aborted || void fill(image, address));
      const picture: PersonPicture = Object.assign(show, { Ring });
      pictures.set(address, picture);
      return picture;
    },
    kept: (address) => findKept(address).catch(() => null),
    onKept: isKept.add,
    stop,
    clear() {
      stop();
      cleared = kept.clear().catch((error) => console.warn('Pictures could not be forgotten:', error));
    },
  };
}

function isPublic(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password } = new URL(address);
  return protocol === 'https:' && !username && !password;
}
