import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { startFiles } from '../../../testing/files.ts';
import { randomBytes } from '../../crypto/bytes.ts';
import { systemClock } from '../../flow/clock.ts';
import { BOARD, countingBytes } from '../wire/wire-fixture.ts';
import {
  fetchSnapshotEnvelope,
  openSnapshotEnvelope,
  prepareSnapshotEnvelope,
  uploadSnapshotEnvelope,
} from './blob.ts';
import { createAuthor } from './snapshot-fixture.ts';

const { epoch } = await createAuthor();
const board = { boardId: BOARD, epoch };
const device = { ...board, deviceSecretKey: countingBytes(1) };
const state = randomBytes(50_000) as Uint8Array<ArrayBuffer>;
const needs = { fetch, clock: systemClock };

async function startServer(options: Parameters<typeof startFiles>[0] = {}): Promise<string> {
  const files = await startFiles(options);
  onTestFinished(files.close);
  return `${files.url}/`;
}

test('a snapshot lies on the servers that take it, and is read from the first that gives it', async () => {
  const [full, forgetful, kind] = await Promise.all([
    startServer({ refuse: () => 507 }),
    startServer({ refuse: (method) => (method === 'GET' ? 404 : undefined) }),
    startServer(),
  ]);
  const prepared = await prepareSnapshotEnvelope(state, board);
  const { h, n, envelope } = prepared;
  const sent = await uploadSnapshotEnvelope(prepared, [full, forgetful, kind.slice(0, -1), kind], device, needs);
  expect(sent).toEqual({ reference: { h, n, srv: [forgetful, kind] }, failedServers: [full] });
  const none = await uploadSnapshotEnvelope(prepared, [full], device, needs);
  expect(none).toEqual({ reference: null, failedServers: [full] });

  expect(await fetchSnapshotEnvelope({ h, n, srv: [forgetful] }, board, [kind], needs)).toEqual({ envelope, state });
  const fetching = fetchSnapshotEnvelope({ h, n, srv: [forgetful] }, board, [full], needs);
  await expect(fetching).rejects.toThrow('No file server returned a valid snapshot');
});

test('what a server gives in place of the snapshot is left alone', async () => {
  const { envelope, h, n } = await prepareSnapshotEnvelope(state, board);
  const other = (await prepareSnapshotEnvelope(state, board)).envelope;
  const answers: Readonly<Record<string, BodyInit>> = {
    'https://other.example/': other,
    'https://long.example/': new Blob([envelope, 'x']),
    'https://short.example/': envelope.slice(1),
    'https://right.example/': envelope,
  };
  const servers = Object.keys(answers);
  const asked = vi.fn<typeof fetch>(async (url) => new Response(answers[String(url).replace(h, '')] ?? null));
  const reference = { h, n, srv: servers };
  expect(await fetchSnapshotEnvelope(reference, board, [], { ...needs, fetch: asked })).toEqual({ envelope, state });
  expect(asked).toHaveBeenCalledTimes(4);

  const elsewhere = { ...board, boardId: BOARD.replace('0b', '1b') };
  await expect(openSnapshotEnvelope(envelope, h, elsewhere)).rejects.toThrow('recovery key is wrong');
  await expect(openSnapshotEnvelope(other, h, board)).rejects.toThrow('Snapshot envelope hash mismatch');
  const changed = { envelope: other, h, n };
  await expect(uploadSnapshotEnvelope(changed, servers, device, needs)).rejects.toThrow('bytes changed');
  for (const [srv, reason] of [
    [['http://files.example/'], 'Invalid snapshot file server'],
    [Array.from({ length: 9 }, (_, index) => `https://${index}.example/`), 'Too many snapshot file servers'],
  ] as const) {
    await expect(fetchSnapshotEnvelope({ h, n, srv }, board, [], needs)).rejects.toThrow(reason);
  }
});

test('a slow line has the time that a large board needs, and a caller who gives up waits no longer', async () => {
  const clock = createFakeClock();
  const { envelope, h, n } = await prepareSnapshotEnvelope(state, board);
  const slow =
    (milliseconds: number): typeof fetch =>
    () =>
      new Promise((resolve) => void clock.later(() => resolve(new Response(envelope)), milliseconds));
  const read = (milliseconds: number, signal?: AbortSignal) =>
    fetchSnapshotEnvelope({ h, n, srv: ['https://a.example/'] }, board, [], {
      fetch: slow(milliseconds),
      clock,
      signal,
    });

  const [inTime, late] = [read(80_000), read(100_000)];
  const failure = expect(late).rejects.toThrow('No file server returned a valid snapshot');
  await clock.pass(80_000);
  expect(await inTime).toEqual({ envelope, state });
  await clock.pass(10_000);
  await failure;

  const stop = new AbortController();
  const stopped = read(80_000, stop.signal);
  stop.abort(new Error('Closed'));
  await expect(stopped).rejects.toThrow('Closed');
});
