import { toHex } from '../crypto/bytes.ts';
import type { GroupEngine, QmlsEngine } from './engine/types.ts';

/** All of it, as it lies in one file. */
export type WholeEngine = QmlsEngine & GroupEngine;

type LoaderNeeds = {
  /** The SHA-256 of each file of the engine that belongs to this build, by its name. */
  readonly digests: Readonly<Record<string, string>>;
  readonly fetch: (url: string, options: RequestInit) => Promise<Response>;
  readonly load: (url: string) => Promise<WholeEngine>;
};

const FOLDER = '/j/qmls/';
/** The file that is run. It asks for the others by itself. */
const MODULE = 'qmls.js';

/**
 * Gives the engine for private groups, and loads it with the first call. Nothing of it runs unless each file is the one that
 * this build was made with. What could not be loaded is tried again with the next call.
 */
export function createEngineLoader({ digests, fetch, load }: LoaderNeeds): () => Promise<WholeEngine> {
  let loading: Promise<WholeEngine> | null = null;

  async function check([name, digest]: readonly [string, string]): Promise<void> {
    const answer = await fetch(FOLDER + name, { cache: 'reload' });
    if (!answer.ok) throw new Error(`The engine for private groups lacks ${name}.`);
    const found = await crypto.subtle.digest('SHA-256', await answer.arrayBuffer());
    if (toHex(new Uint8Array(found)) !== digest) {
      throw new Error(`The engine for private groups has another ${name} than this version of Quendle.`);
    }
  }

  async function loadChecked(): Promise<WholeEngine> {
    if (!digests[MODULE]) throw new Error('This build of Quendle has no private groups.');
    await Promise.all(Object.entries(digests).map(check));
    return load(FOLDER + MODULE);
  }

  return () => {
    loading ??= loadChecked().catch((error: unknown) => {
      loading = null;
      throw error;
    });
    return loading;
  };
}

export const loadQmlsEngine = createEngineLoader({
  digests: import.meta.env.QMLS_ENGINE ?? {},
  fetch: (url, options) => fetch(url, options),
  load: (url) => import(/* @vite-ignore */ url),
});
