import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { systemClock } from '../../flow/clock.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { prepareSnapshotEnvelope } from './blob.ts';
import type { SnapshotReadInput } from './read-input.ts';
import { readSnapshotOffThread, readSnapshotOverPort } from './read-off-thread.ts';
import { readSnapshot, type SnapshotReadNeeds } from './read-snapshot.ts';
import type { FromReader, ReaderPort, ToReader } from './reader-messages.ts';
import { serveSnapshotRead } from './serve-read.ts';
import { boardCalled, createAuthor, inputFor, RELAY, storedOn } from './snapshot-fixture.ts';

const keeper = await createAuthor();
const tea = boardCalled('Tea');
const { envelope, h, n } = await prepareSnapshotEnvelope(tea.state, { boardId: BOARD, epoch: keeper.epoch });
const reference = { h, n, srv: ['https://files.example/'] };
const stored = storedOn({ [RELAY]: [keeper.sendReference(tea, reference, NOW)] });
const needs: SnapshotReadNeeds = { stored, clock: systemClock, fetch: async () => new Response(envelope) };
const input = inputFor(keeper);

type PagePort = Parameters<typeof readSnapshotOverPort>[0];

/** A thread that lies in this one, and what the page and it tell each other. */
function openLine() {
  const { port1, port2 } = new MessageChannel();
  onTestFinished(() => {
    port1.close();
    port2.close();
  });
  const said: (ToReader | FromReader)[] = [];
  for (const port of [port1, port2]) {
    const post = port.postMessage.bind(port) as PagePort['postMessage'];
    Object.assign(port, {
      postMessage(message: ToReader | FromReader, transfer: Transferable[] = []) {
        said.push(message);
        post(message, transfer);
      },
      terminate: () => port.close(),
    });
  }
  const types = () => said.map(({ type }) => type);
  return {
    page: port1 as unknown as PagePort & Pick<Worker, 'terminate'>,
    reader: port2 as unknown as ReaderPort,
    said,
    types,
  };
}

test('a thread without connections finds the same as the page, and forgets the keys', async () => {
  const { page, reader, types } = openLine();
  let received: SnapshotReadInput | undefined;
  serveSnapshotRead(reader, systemClock);
  const serve = reader.onmessage;
  reader.onmessage = (message) => {
    received ??= message.data.input;
    serve?.call(reader as Worker, message);
  };
  const found = await readSnapshotOffThread(input, needs, () => page);
  expect(found).toEqual(await readSnapshot(input, needs));
  expect(found).toMatchObject({ status: 'found', snapshot: { envelope } });
  expect(types()).toEqual(['read', 'query', 'event', 'query-done', 'fetch', 'fetched', 'result', 'abort']);
  expect(received?.anchor.epochs[0]?.keys.key).toEqual(new Uint8Array(32));
  expect(input.anchor.epochs[0]?.keys.key).not.toEqual(new Uint8Array(32));
});

test('a caller who gives up in the middle of a download ends it', async () => {
  const { page, reader, types } = openLine();
  serveSnapshotRead(reader, systemClock);
  const stop = new AbortController();
  const asked = vi.fn<typeof fetch>(
    (_url, init) => new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(new Error('cut')))),
  );
  const reading = readSnapshotOverPort(page, input, { ...needs, fetch: asked, signal: stop.signal });
  await expect.poll(() => asked).toHaveBeenCalled();
  stop.abort(new Error('Closed'));
  await expect(reading).rejects.toThrow('Closed');
  expect(asked.mock.calls[0]?.[1]?.signal?.aborted).toBe(true);
  await expect.poll(() => types().slice(-3)).toEqual(['abort', 'cancel-fetch', 'error']);
});

test('a read that fails on the page fails on the thread', async () => {
  const { page, reader } = openLine();
  serveSnapshotRead(reader, systemClock);
  const refuse = () => Promise.reject(new Error('Stored query filter is too large'));
  const reading = readSnapshotOverPort(page, input, { ...needs, stored: refuse });
  await expect(reading).rejects.toThrow('Stored query filter is too large');
});

test('a server can send no more than a snapshot may have', async () => {
  const { page, reader, said } = openLine();
  serveSnapshotRead(reader, systemClock);
  const endless = async () => new Response(new Blob([new Uint8Array(25_165_825)]));
  const tried = [{ reason: 'No file server returned a valid snapshot' }];
  expect(await readSnapshotOverPort(page, input, { ...needs, fetch: endless })).toMatchObject({ tried });
  const message = 'Snapshot blob is larger than any snapshot read keeps';
  expect(said).toContainEqual({ type: 'fetch-failed', id: 1, message });
});

test('a thread that never ends is given up after five minutes', async () => {
  const clock = createFakeClock();
  const { page, types } = openLine();
  const reading = readSnapshotOverPort(page, input, { ...needs, clock });
  await clock.pass(300_000);
  expect(await reading).toEqual({ status: 'incomplete' });
  expect(types()).toEqual(['read', 'abort']);
});

test('where there are no threads, the page reads by itself', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  expect(await readSnapshotOffThread(input, needs)).toMatchObject({ status: 'found' });
  expect(warn).toHaveBeenCalledWith('Snapshot read runs on the page: no worker', expect.any(Error));
});
