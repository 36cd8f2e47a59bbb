import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { downloadServers } from '../places/board-servers.ts';
import type { UploadFailure } from '../waiting-files/upload-failure.ts';
import type { WaitingFile } from '../waiting-files/waiting-file.ts';
import { BOARD, countingBytes, createMember } from '../wire/wire-fixture.ts';
import { downloadEnvelope } from './download.ts';
import { nextUpload } from './next-upload.ts';
import { uploadAuthorisationLifetime, uploadToServer } from './upload.ts';

const SERVER = 'https://a.example/';
const [A, B, C, OLD, GONE] = ['a', 'b', 'c', 'old', 'gone'].map((name) => `https://${name}.example/`) as string[];
const text = 'an envelope';
const hash = toHex(sha256(text));
const never = () => new Promise<never>(() => {});
const signal = new AbortController().signal;

test('a permission lasts as long as a slow line takes', () => {
  expect([1, 65_537, 8_388_608, 2 ** 28].map(uploadAuthorisationLifetime)).toEqual([106, 107, 233, 3600]);
});

test('a file is asked for where the board keeps its files now, then where it may still lie, and nowhere else', () => {
  const servers = { current: [A, B], grace: [OLD, C], held: [A, B, C, OLD] } as Record<
    'current' | 'grace' | 'held',
    string[]
  >;
  expect(downloadServers([OLD, B, GONE] as string[], servers)).toEqual([B, A, OLD, C]);
  expect(downloadServers([OLD] as string[], { ...servers, grace: [] })).toEqual([A, B, OLD, C]);
});

test('the next server is asked whatever one gives in place of the file', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const clock = createFakeClock();
  const answers: Readonly<Record<string, () => Promise<Response>>> = {
    other: async () => new Response('other bytes'),
    long: async () => new Response(`${text}!`),
    short: async () => new Response(text.slice(1)),
    gone: async () => new Response('', { status: 404 }),
    elsewhere: () => Promise.reject(new TypeError('Failed to fetch')),
    silent: never,
    'half silent': async () => new Response(new ReadableStream({ start: (body) => body.enqueue(new Uint8Array(3)) })),
    right: async () => new Response(text),
  };
  const asked: string[] = [];
  const ask: typeof fetch = async (url, init) => {
    expect(init).toMatchObject({ redirect: 'error', credentials: 'omit' });
    const name = String(url).replace(hash, '');
    asked.push(name);
    return answers[name]?.() as Promise<Response>;
  };
  const fetching = (servers: readonly string[]) =>
    downloadEnvelope({ hash, encryptedSize: text.length }, servers, { clock, fetch: ask, signal });
  const whole = fetching(Object.keys(answers));
  await expect.poll(() => clock.pass(30_000).then(() => asked)).toContain('right');
  expect(await (await whole).text()).toBe(text);
  expect(asked).toEqual(Object.keys(answers));
  await expect(fetching(['gone', 'elsewhere'])).rejects.toMatchObject({ isUnanswered: false });
  await expect(fetching(['elsewhere'])).rejects.toMatchObject({ isUnanswered: true });
});

/** Ann's device, and a server that answers by a few lines. */
async function createUploader(answer: (request: Headers, tell: (bytes: number) => void) => Promise<Response>) {
  const clock = createFakeClock();
  const { epoch } = await createMember();
  const envelope = new Blob([text]);
  const waiting = { envelope, file: { hash } } as WaitingFile;
  const uploads: Headers[] = [];
  const upload = () =>
    uploadToServer(
      SERVER,
      waiting,
      { boardId: BOARD, epoch, deviceSecretKey: countingBytes(1) },
      {
        clock,
        signal,
        fetch: async () => new Response(null, { status: 404 }),
        fetchWithProgress: (tell) => async (_url, init) => {
          const headers = new Headers(init?.headers);
          uploads.push(headers);
          return answer(headers, tell);
        },
        onSent: () => {},
      },
    );
  return { clock, upload, uploads };
}
const stored = () => Response.json({ sha256: hash, size: text.length, url: SERVER + hash });

test.each([
  [200, { sha256: 'f'.repeat(64), size: text.length, url: SERVER + hash }, 'bad-answer'],
  [200, 'x'.repeat(70_000), 'bad-answer'],
  [400, 'no', 'refused'],
  [401, '', 'auth-refused'],
  [402, '', 'payment-required'],
  [413, '', 'too-large'],
  [500, '', 'unavailable'],
])('an answer of %i to an upload means something to the person', async (status, body, reason) => {
  const { upload } = await createUploader(async () => Response.json(body, { status }));
  expect(await upload()).toBe(reason);
});

test('a server that reads only the usual base64 gets that', async () => {
  const { upload, uploads } = await createUploader(async (headers) =>
    headers.get('Authorization')?.endsWith('=') || uploads.length > 1
      ? stored()
      : Response.json({ error: 'invalid base64 for auth event' }, { status: 400 }),
  );
  expect(await upload()).toBeNull();
  expect(uploads).toHaveLength(2);
  expect(uploads[0]?.get('Authorization')).toMatch(/^Nostr [\w-]+$/);
});

test('an upload ends in silence, never while it goes on, and has an hour at most', async () => {
  const silent = await createUploader(never);
  const ended = silent.upload();
  await silent.clock.pass(30_000);
  expect(await ended).toBe('unavailable');

  let seconds = 0;
  const { clock, upload, uploads } = await createUploader(async (_headers, tell) => {
    const end = clock.steadyMs() + seconds * 1000;
    while (clock.steadyMs() < end) {
      tell(1);
      await new Promise<void>((resolve) => void clock.later(resolve, 20_000));
    }
    return stored();
  });
  for (const [needed, result, times] of [
    [90, null, 1],
    [3000, null, 2],
    [4000, 'auth-expired-in-transfer', 2],
  ] as const) {
    seconds = needed;
    uploads.length = 0;
    const slow = upload();
    await clock.pass(4_000_000);
    expect(await slow).toBe(result);
    expect(uploads).toHaveLength(times);
  }
});

test('each file gets its first copy before any gets a second one', () => {
  const servers = [A, B] as string[];
  const fileWith = (id: string, saved: readonly string[], failures: readonly UploadFailure[] = []) =>
    ({ id, saved, failures }) as WaitingFile;
  const next = (files: readonly WaitingFile[], paused: readonly (string | undefined)[] = []) => {
    const found = nextUpload(files, servers, (server) => paused.includes(server));
    return found && [found.file.id, found.server];
  };
  const refused = { server: A as string, reason: 'too-large' } as const;
  const away = { server: A as string, reason: 'unavailable' } as const;
  expect(next([fileWith('1', [A as string]), fileWith('2', [])])).toEqual(['2', A]);
  expect(next([fileWith('1', [A as string])])).toEqual(['1', B]);
  expect(next([fileWith('1', [A as string])], [B])).toBeNull();
  // a dead server costs only the first file its time
  expect(next([fileWith('1', [], [away]), fileWith('2', [])], [A])).toEqual(['1', B]);
  expect(next([fileWith('2', [])], [A])).toEqual(['2', B]);
  // but a new file may find it again
  expect(next([fileWith('1', [], [away]), fileWith('2', [], [refused])], [A, B])).toEqual(['1', B]);
  expect(next([fileWith('1', [], [refused, { ...refused, server: B as string }])])).toBeNull();
});
