import { IDBFactory } from 'fake-indexeddb';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Attempt, runAttempt } from '../../flow/attempt.ts';
import { createLife } from '../../flow/life.ts';
import { isNewer, type NostrEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { matchesAny } from '../../nostr/filter.ts';
import type { BoardPerson, BoardRelays } from '../ports.ts';
import { STASH_MANIFEST_KIND } from '../relays/stash-manifest.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { createRecoveryAccess, type RecoveryNeeds } from './recovery-access.ts';

const SECRET = new Uint8Array(32).fill(7);
const PERSON = publicKeyOf(SECRET);

export const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;
export const SERVER = 'https://files.example/';

/** The relays and file servers of a person, and how they fail. */
export function createWorld() {
  const clock = createFakeClock();
  const manifests = new Map<string, NostrEvent>();
  /** Each stands under its relay, key and name. */
  const copies = new Map<string, NostrEvent>();
  const blobs = new Map<string, Uint8Array>();
  const published = new Set<string>();
  const away = new Set<string>();
  /** Relays delete and refuse what is older. */
  const limits = { mostAgeSeconds: Number.POSITIVE_INFINITY };
  const isTooOld = ({ created_at }: NostrEvent) => clock.nowMs() / 1000 - created_at > limits.mostAgeSeconds;
  const relays: Pick<BoardRelays, 'storedSoon' | 'publish'> = {
    async storedSoon(filters, onEvent) {
      const queried = [A, B];
      const eosed = queried.filter((relay) => !away.has(relay));
      for (const relay of eosed) {
        const copied = [...copies].flatMap(([place, copy]) => (place.startsWith(relay) ? copy : []));
        const held = [manifests.get(relay) ?? [], copied].flat().filter((event) => !isTooOld(event));
        held.sort((a, b) => b.created_at - a.created_at);
        for (const filter of filters) {
          const found = held.filter((event) => matchesAny([filter], event)).slice(0, filter.limit);
          for (const event of found) onEvent(event, relay);
        }
      }
      return { queried, eosed, unavailable: queried.filter((relay) => away.has(relay)) };
    },
    async publish(relay, event) {
      if (away.has(relay)) return { status: 'unavailable' };
      if (isTooOld(event)) return { status: 'refused', retryable: false, reason: 'invalid: created_at too early' };
      published.add(event.id);
      const isManifest = event.kind === STASH_MANIFEST_KIND;
      const held = isManifest ? manifests : copies;
      const place = isManifest ? relay : [relay, event.pubkey, tagValue(event, 'd')].join();
      const before = held.get(place);
      if (!before || isNewer(event, before)) held.set(place, event);
      return { status: held.get(place) === event ? 'returned' : 'unavailable' };
    },
  };
  const fetch = async (url: unknown, { method, body }: RequestInit = {}) => {
    const { origin, pathname } = new URL(String(url));
    if (away.has(`${origin}/`)) throw new TypeError('Failed to fetch');
    if (method === 'PUT') {
      const bytes = new Uint8Array(body as Uint8Array);
      blobs.set(toHex(sha256(bytes)), bytes);
      return new Response();
    }
    const blob = blobs.get(pathname.slice(1));
    return new Response(blob as BodyInit | undefined, { status: blob ? 200 : 404 });
  };

  /** Lets time pass until the work has ended, one way or the other. */
  async function settled<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    const end = () => {
      isOver = true;
    };
    work.then(end, end);
    while (!isOver) await clock.pass(1_000);
    return work;
  }

  return { clock, relays, fetch, limits, manifests, blobs, published, away, settled };
}

type DeviceNeeds = Pick<RecoveryNeeds, 'clock' | 'relays' | 'fetch'> & Partial<RecoveryNeeds>;

/** A new device of the person. It has nothing but their signer. */
export async function addDevice(needs: DeviceNeeds) {
  globalThis.indexedDB = new IDBFactory();
  const database = await openPlosketDatabase();

  /** Starts the program: it has what it kept on the disk, and nothing else. */
  function start(changes: Partial<RecoveryNeeds> = {}) {
    const life = createLife();
    const key = (peer: string) => conversationKey(SECRET, peer);
    const person: BoardPerson = {
      current: life.current,
      signal: life.signal,
      pubkey: PERSON,
      signer: {
        pubkey: PERSON,
        signEvent: async (event) => signEvent(event, SECRET),
        nip44: {
          encrypt: async (peer, text) => encryptNip44(text, key(peer)),
          decrypt: async (peer, text) => decryptNip44(text, key(peer)),
        },
      },
    };
    const access = createRecoveryAccess({
      servers: [SERVER],
      lock: (_name, work) => work(),
      ...needs,
      person,
      database,
      ...changes,
    });
    return {
      person,
      access,
      kill: life.close,
      run: async <T>(work: (attempt: Attempt) => Promise<T>) => (await runAttempt(person, work)) as T,
    };
  }
  return { database, start, ...start() };
}
