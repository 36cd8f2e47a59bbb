/*
 * Runs `reachServer` against a relay and a file server whose addresses are injected, and against a
 * local port that is expected to refuse. Either way the answer is a boolean, not a rejection.
 */
import { expect, inject, test } from 'vitest';
import { reachServer } from './reach-server.ts';

const CLOSED_PORT = '127.0.0.1:9';

test('tells servers that answer from those that do not', async () => {
  const reach = (kind: 'relay' | 'files', address: string) => reachServer({ kind, address }, AbortSignal.timeout(5000));
  expect(
    await Promise.all([
      reach('relay', inject('relay')),
      reach('files', inject('files')),
      reach('relay', `wss://${CLOSED_PORT}/`),
      reach('files', `https://${CLOSED_PORT}`),
    ]),
  ).toEqual([true, true, false, false]);
});

test('stops waiting when told to', async () => {
  const stop = new AbortController();
  const answers = Promise.all([
    reachServer({ kind: 'relay', address: inject('relay') }, stop.signal),
    reachServer({ kind: 'files', address: inject('files') }, stop.signal),
  ]);
  // This runs in the same turn as both calls, before an answer can arrive, so false comes from the
  // signal.
  stop.abort();
  expect(await answers).toEqual([false, false]);
});
