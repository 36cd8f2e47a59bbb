import './node.ts';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { concatBytes, randomBytes, toBase64, toHex } from '../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { uploadEnvelopeBlob } from '../lib/files/blossom.ts';
import { sealEnvelope } from '../lib/files/envelope.ts';
import { fetchAttachment } from '../lib/files/fetch-attachment.ts';
import { nowSeconds, pause, systemClock } from '../lib/flow/clock.ts';
import { messageOf } from '../lib/message-of.ts';
import { signEvent, type UnsignedEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';

/** What a public server did with what the program sends it, in words. */
export type TriedServer = {
  readonly took: string;
  /** To another device that was listening. */
  readonly passedOn: string;
  /** Whether it finds people by a name. */
  readonly findsNames: string;
  /** Why it took less, as the server says it. */
  readonly refusals: readonly string[];
  /** Asks for everything again. */
  gaveBack(): Promise<string>;
};

/** Kinds by the largest content that the program gives them, in bytes. Relays keep the first ones, and only pass on the others. */
const KEPT = new Map([
  [45_000, [1460, 1461, 1462, 1463, 1464, 1465, 1470, 1471, 1472]],
  [3_000, [1059]],
  [300, [0, 3, 5, 1063, 10_050, 30_078, 30_819]],
]);
const PASSED_ON = new Map([
  [6_000, Array.from({ length: 13 }, (_, index) => 20_460 + index)],
  [20_000, [21_059]],
  [3_000, [24_133]],
]);
const GIFT_WRAP = 1059;
/** Gift wraps are dated back on purpose. */
const TWO_DAYS_SECONDS = 2 * 86_400;
const FILE_BYTES = 1_048_576;
/** Many profiles have it. */
const NAME = 'anna';
/** For the last events to come round. */
const ROUND_MS = 2_000;

const kindsOf = (sizes: ReadonlyMap<number, readonly number[]>) => [...sizes.values()].flat();

/** Random bytes in the form of what is sealed. The first one names the way of sealing, and some relays look at it. */
const sealedContent = (size: number): string =>
  toBase64(concatBytes(Uint8Array.of(2), randomBytes(Math.floor(size * 0.75) - 1)));

/** With keys that were made for it alone. Fails when the relay cannot be reached. */
export async function tryRelay(url: string): Promise<TriedServer> {
  const [writerSk, readerSk] = [newSecretKey(), newSecretKey()];
  const [writer, reader] = [publicKeyOf(writerSk), publicKeyOf(readerSk)];
  const identity = { pubkey: reader, signEvent: async (event: UnsignedEvent) => signEvent(event, readerSk) };
  const openPool = (authentication: ConstructorParameters<typeof RelayPool>[1]['authentication'] = []) =>
    new RelayPool([url], {
      clock: systemClock,
      random: Math.random,
      openSocket: (address) => new WebSocket(address),
      authentication,
    });
  // rooms are written and read without signing in. Only the reader of private messages may have to say who they are
  const [sending, listening, named] = [openPool(), openPool(), openPool([{ url, identity }])];
  const { complete } = await listening.query(url, [{ kinds: [0], limit: 1 }]);
  if (!complete && !listening.connected) {
    for (const pool of [sending, listening, named]) pool.close();
    throw new Error('could not be reached');
  }

  const heard = new Set<number>();
  listening.subscribe([{ kinds: kindsOf(PASSED_ON), authors: [writer] }], ({ kind }) => heard.add(kind));
  const taken = new Set<number>();
  const refusals = new Set<string>();
  for (const [size, kinds] of [...KEPT, ...PASSED_ON]) {
    for (const kind of kinds) {
      const created_at = nowSeconds(systemClock) - (kind === GIFT_WRAP ? TWO_DAYS_SECONDS : 0);
      const id = toHex(randomBytes(32));
      const tags = [['d', id], kind === 5 ? ['e', id] : ['p', reader]];
      const content = kind === 0 ? '{"name":"Nobody"}' : sealedContent(size);
      await sending.publishQuietly(url, signEvent({ kind, created_at, tags, content }, writerSk)).then(
        () => taken.add(kind),
        (error) => refusals.add(messageOf(error)),
      );
    }
  }
  await pause(systemClock, ROUND_MS);
  const { events: people } = await listening.query(url, [{ kinds: [0], search: NAME, limit: 5 }]);

  return {
    took: inWords([...kindsOf(KEPT), ...kindsOf(PASSED_ON)], taken),
    passedOn: inWords(kindsOf(PASSED_ON), heard),
    findsNames: people.some(({ content }) => content.toLowerCase().includes(NAME)) ? 'yes' : 'no',
    refusals: [...refusals],
    async gaveBack() {
      const own = kindsOf(KEPT).filter((kind) => kind !== GIFT_WRAP);
      const wraps = [{ kinds: [GIFT_WRAP], '#p': [reader] }];
      const kept = await listening.query(url, [{ kinds: own, authors: [writer] }]);
      const open = await listening.query(url, wraps);
      const { events } = open.events.length > 0 ? open : await named.query(url, wraps);
      for (const pool of [sending, listening, named]) pool.close();
      return inWords(kindsOf(KEPT), new Set([...kept.events, ...events].map(({ kind }) => kind)));
    },
  };
}

/** Sends a file as a room does. Fails with the sentence that a person would read. */
export async function tryFileServer(url: string): Promise<TriedServer> {
  const key = newSecretKey();
  const sealed = sealEnvelope(randomBytes(FILE_BYTES), { name: 'a.bin', type: 'application/octet-stream' });
  const stored = await uploadEnvelopeBlob(url, new Blob([sealed.envelope]), sealed.sha256, {
    fetch: fetchAsPage,
    sign: async (event) => signEvent(event, key),
    now: nowSeconds(systemClock),
  });
  return {
    took: 'all',
    passedOn: '',
    findsNames: '',
    refusals: [],
    gaveBack: () =>
      fetchAttachment({ ...sealed, url: stored.url }, { fetch: fetchAsPage }).then(() => 'all', messageOf),
  };
}

/** Browsers hide an answer that is not meant for every page. */
const fetchAsPage: typeof fetch = async (input, init) => {
  const headers = new Headers(init?.headers);
  headers.set('Origin', ORIGIN);
  const answer = await fetch(input, { ...init, headers });
  const readers = answer.headers.get('Access-Control-Allow-Origin') ?? '';
  if (!['*', ORIGIN].includes(readers)) throw new Error('pages may not read its answers');
  return answer;
};

function inWords(wanted: readonly number[], done: ReadonlySet<number>): string {
  const there = wanted.filter((kind) => done.has(kind));
  const missing = wanted.filter((kind) => !done.has(kind));
  if (missing.length === 0) return 'all';
  if (missing.length === wanted.length) return 'nothing';
  return missing.length > wanted.length / 2 ? `only ${there.join(' ')}` : `not ${missing.join(' ')}`;
}
