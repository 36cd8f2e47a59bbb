import { neventEncode, noteEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { fileMetadataEvent } from '../../../../lib/files/file-metadata-event.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { findExistingFile } from './file-event.ts';

const sha256 = 'ab'.repeat(32);
const key = 'cd'.repeat(32);
const url = `https://files.example/${sha256}`;
const announced = signEvent(fileMetadataEvent({ url, sha256, size: 65_608 }, 1000), newSecretKey());

async function find(text: string) {
  const relay = createMemoryRelay();
  const transport = relay.connect();
  await transport.publish(announced);
  const clock = createFakeClock();
  const found = findExistingFile({ text, key }, { transport, clock }, new AbortController().signal);
  const settled = found.catch((error: Error) => error.message);
  await clock.pass(8000);
  return settled;
}

test.each([
  ['the event', JSON.stringify(announced)],
  ['its id', announced.id.toUpperCase()],
  ['a short code', noteEncode(announced.id)],
  ['a long code', neventEncode({ id: announced.id })],
])('a file on a server is found by %s', async (_, text) => {
  expect(await find(text)).toEqual({ event: announced.id, url, sha256, key, size: 65_608 });
});

test.each([
  ['{', 'That is not event JSON.'],
  [JSON.stringify({ ...announced, content: 'changed' }), 'That event JSON does not verify.'],
  ['my file', 'Paste the file event id (64 hex characters) or the event JSON.'],
  ['00'.repeat(32), 'The room’s relays do not have that event. Paste the event JSON instead.'],
  [
    JSON.stringify(signEvent({ kind: 1, created_at: 0, tags: [], content: '' }, newSecretKey())),
    'That is not a file event (kind 1063).',
  ],
])('%s names none, and the person reads why', async (text, sentence) => {
  expect(await find(text)).toBe(sentence);
});
