/*
 * Runs the trials of `tried-server.ts` against local servers whose behaviour is set per case, and
 * compares the words that come back. A relay trial has two halves: `tryRelay` publishes, and
 * `gaveBack` asks again and then closes the connections, so it is called once per relay. A file
 * trial keeps no connection of its own, and its `gaveBack` can be asked again after the store has
 * changed.
 */
import type { Event } from 'nostr-tools/core';
import { expect, onTestFinished, test } from 'vitest';
import { fromBase64 } from '../lib/chat/base64.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { startFiles } from './files.ts';
import { type RelayOptions, startRelay } from './relay.ts';
import { PUBLIC_RELAY } from './relay-limits.ts';
import { tryFileServer, tryRelay } from './tried-server.ts';

/**
 * `findsNames` is left out, so `toMatchObject` does not look at it. The empty `refusals` does
 * count, because arrays have to agree in length.
 */
const ALL = { took: 'all', passedOn: 'all', refusals: [], gaveBack: 'all' };

/** Widespread relays look at the first byte of what is sealed. */
const refuseUnsealed: RelayOptions['refuse'] = ([type, event]) =>
  type === 'EVENT' && event.kind === 1059 && fromBase64(event.content)?.[0] !== 2 ? 'invalid: not sealed' : undefined;

// With 16 000 bytes an event, contents of 45 000 and 20 000 are refused. Ten of all 32 kinds are
// then missing, which reads `not …`, but nine of the 17 kept ones, more than half, which reads
// `only …`.
test.each([
  ['shows private messages to their reader alone', { auth: 'private-messages' }, ALL],
  ['takes private messages only as they are sealed', { refuse: refuseUnsealed }, ALL],
  [
    'takes small events only',
    { limits: { ...PUBLIC_RELAY, framesAMinute: 1000, eventBytes: 16_000 } },
    {
      took: 'not 1460 1461 1462 1463 1464 1465 1470 1471 1472 21059',
      passedOn: 'not 21059',
      refusals: [expect.stringContaining('too large')],
      gaveBack: 'only 1059 0 3 5 1063 10050 30078 30819',
    },
  ],
  [
    'asks every client to sign in',
    { auth: true },
    { took: 'nothing', passedOn: 'nothing', refusals: [expect.stringContaining('auth-required')], gaveBack: 'nothing' },
  ],
] as const)('of a relay that %s, the table says so', async (_, options, expected) => {
  const relay = await startRelay(options);
  onTestFinished(relay.close);
  const { gaveBack, ...tried } = await tryRelay(relay.url);
  expect({ ...tried, gaveBack: await gaveBack() }).toMatchObject(expected);
});

test('a relay that finds people by their names, or loses something, is known by that', async () => {
  const relay = await startRelay();
  onTestFinished(relay.close);
  const profile = { kind: 0, created_at: 1, tags: [], content: '{"name":"Anna"}' };
  relay.publish(signEvent(profile, new Uint8Array(32).fill(1)) as Event);
  const { gaveBack, findsNames } = await tryRelay(relay.url);
  // This has to come between the two halves: the kind was taken, and only asking again can show
  // that it is gone.
  relay.lose(3);
  expect([findsNames, await gaveBack()]).toEqual(['yes', 'not 3']);
});

test('a file server is judged as in a room', async () => {
  const plain = await startFiles({ onlyType: 'application/octet-stream' });
  const strict = await startFiles({ onlyType: 'image/png' });
  for (const { close } of [plain, strict]) onTestFinished(close);
  const { gaveBack } = await tryFileServer(plain.url);
  expect(await gaveBack()).toBe('all');
  plain.blobs.clear();
  expect(await gaveBack()).not.toBe('all');
  // A refused upload rejects the trial itself, while a failed download becomes the text that
  // `gaveBack` resolves to.
  await expect(tryFileServer(strict.url)).rejects.toThrow('415');
});
