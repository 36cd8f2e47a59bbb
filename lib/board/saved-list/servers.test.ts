import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readAuthorisation } from '../../../testing/blob-authorisation.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { startFiles } from '../../../testing/files.ts';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { nowSeconds, systemClock } from '../../flow/clock.ts';
import { openPlosketDatabase, type PlosketDatabase } from '../store/open-database.ts';
import { createStashBlossomTransport } from './servers.ts';

const [A, B] = ['https://a.example/', 'https://b.example/'];
const LIST = utf8('a sealed list');
const HASH = toHex(sha256(LIST));

let database: PlosketDatabase;
beforeEach(async () => {
  globalThis.indexedDB = new IDBFactory();
  database = await openPlosketDatabase();
});

type Request = {
  readonly method: string;
  readonly url: string;
  readonly authorization: string;
  readonly body: unknown;
};

/** File servers that answer as the test says, and 200 to all else. */
function scripted(answer: (request: Request) => Response | undefined, clock = createFakeClock()) {
  const requests: Request[] = [];
  const fetch = async (url: unknown, { method = '', headers, body }: RequestInit = {}) => {
    const authorization = new Headers(headers).get('Authorization') ?? '';
    const request = { method, url: String(url), authorization, body };
    requests.push(request);
    return answer(request) ?? new Response();
  };
  const { signal } = new AbortController();
  const transport = createStashBlossomTransport({ servers: [A, B], database, clock, signal, fetch });
  return { transport, requests, asked: () => requests.map(({ method, url }) => `${method} ${url}`) };
}

test('a list lies on every server that takes it, and is read from any that still holds it', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [down, first, second] = await Promise.all([startFiles(), startFiles(), startFiles()]);
  onTestFinished(async () => void (await Promise.all([first.close(), second.close()])));
  await down.close();
  const servers = [down, first, second].map(({ url }) => `${url}/`);
  const { signal } = new AbortController();
  const transport = createStashBlossomTransport({ servers, database, clock: systemClock, signal, fetch });

  expect(await transport.put(LIST)).toBe(HASH);
  expect([...first.blobs.keys(), ...second.blobs.keys()]).toEqual([HASH, HASH]);
  expect(warn).toHaveBeenCalledOnce();
  first.blobs.clear();
  expect(await transport.get(HASH)).toEqual(new Uint8Array(LIST));

  second.blobs.clear();
  // the one that is down may hold it
  await expect(transport.get(HASH)).rejects.toThrow(`no node in the set served ${HASH}`);
  const others = createStashBlossomTransport({
    servers: servers.slice(1),
    database,
    clock: systemClock,
    signal,
    fetch,
  });
  expect(await others.get(HASH)).toBeNull();
});

test('the first server gets the list, the others fetch it there or get it as well', async () => {
  const mirrored = scripted(() => undefined);
  await mirrored.transport.put(LIST);
  expect(mirrored.asked()).toEqual([`PUT ${A}upload`, `PUT ${B}mirror`]);
  expect(mirrored.requests[1]?.body).toBe(JSON.stringify({ url: A + HASH }));
  const now = nowSeconds(createFakeClock());
  for (const [at, host] of ['a.example', 'b.example'].entries()) {
    const { authorization } = mirrored.requests[at] as Request;
    expect(readAuthorisation(authorization, { verb: 'upload', hash: HASH, host, now })).toMatch(/^[0-9a-f]{64}$/);
  }

  const refusing = scripted(({ url }) => (url.endsWith('mirror') ? new Response('', { status: 404 }) : undefined));
  await refusing.transport.put(LIST);
  expect(refusing.asked()).toEqual([`PUT ${A}upload`, `PUT ${B}mirror`, `PUT ${B}upload`]);
});

test('a server that knows the usual base64 alone is asked once more in it, and one that holds the list need not take it', async () => {
  const usual = scripted(({ authorization }) =>
    authorization.endsWith('=') ? undefined : new Response('', { status: 400 }),
  );
  await usual.transport.put(LIST);
  expect(usual.asked().filter((each) => each === `PUT ${A}upload`)).toHaveLength(2);

  const holding = scripted(({ method }) => (method === 'PUT' ? new Response('', { status: 409 }) : undefined));
  expect(await holding.transport.put(LIST)).toBe(HASH);
});

const many = Object.fromEntries(Array.from({ length: 33 }, (_, at) => [`x-${at}`, 'a']));
test.each<[string, () => Response]>([
  ['Stash server response metadata exceeds its bound', () => new Response('', { headers: many })],
  ['Stash server streamed beyond its bound', () => new Response(' '.repeat(8193))],
  ['Invalid Stash server descriptor', () => new Response('Thank you')],
  ['Invalid Stash server descriptor hash', () => new Response(JSON.stringify({ sha256: 'ab'.repeat(32) }))],
  ['upload: 507 — Full', () => new Response('Full', { status: 507 })],
])('a list is not stored where the answer is no proof of it: %s', async (reason, answer) => {
  const { transport } = scripted(({ method }) => (method === 'PUT' ? answer() : new Response('', { status: 404 })));
  await expect(transport.put(LIST)).rejects.toThrow(`${A}: ${reason}`);
});

test('a slow line has time for the whole list, a silent server has not', async () => {
  const clock = createFakeClock();
  const { signal } = new AbortController();
  const answers: (() => void)[] = [];
  const fetch = () => new Promise<Response>((resolve) => answers.push(() => resolve(new Response())));
  const transport = createStashBlossomTransport({ servers: [A], database, clock, signal, fetch });
  const stored = transport.put(new Uint8Array(2_097_240));
  await expect.poll(() => answers).toHaveLength(1);
  await clock.pass(40_000);
  answers[0]?.();
  await stored;

  const read = expect(transport.get(HASH)).rejects.toThrow('Stash request timed out');
  await clock.pass(15_000);
  await read;
});

test('only https origins in their one text can keep a list', () => {
  const clock = createFakeClock();
  const { signal } = new AbortController();
  for (const servers of [[], [A, A], ['http://localhost/'], ['https://a.example'], [`${A}?a`], [`${A}blobs/`]]) {
    expect(() => createStashBlossomTransport({ servers, database, clock, signal, fetch })).toThrow(
      'Choose one to eight',
    );
  }
});
