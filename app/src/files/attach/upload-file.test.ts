import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { openEnvelopeBlob } from '../../../../lib/files/envelope-blob.ts';
import { createMemorySpool } from '../../../../lib/files/upload-spool.ts';
import { type NostrEvent, signEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createUpload } from './upload-file.ts';

const origin = 'https://files.example';
const ENDS_AT = 4_000_000_000;

/** A room that ends, and a server that takes everything. */
function prepare({ allows = true, answers = true } = {}) {
  const deviceSk = newSecretKey();
  const stored: Blob[] = [];
  const remember = vi.fn();
  const keep = vi.fn(async () => {});
  const publish = vi.fn(async (_: NostrEvent): Promise<unknown> => null);
  const server: typeof fetch = async (_, { body, headers } = {}) => {
    stored.push(body as Blob);
    if (!answers) throw new TypeError('The connection was lost.');
    const sha256 = new Headers(headers).get('X-SHA-256');
    return Response.json({ sha256, url: `${origin}/${sha256}`, size: (body as Blob).size });
  };
  const upload = createUpload({
    clock: createFakeClock(),
    endsAt: ENDS_AT,
    remember,
    keep,
    publish,
    clean: async () => new File(['clean'], 'letter.txt', { type: 'text/plain' }),
    createSpool: async () => createMemorySpool(),
    fetchWithProgress: () => server,
    sign: (event) => signEvent(event, deviceSk),
    allows: () => allows,
  });
  const order = { origin, signal: new AbortController().signal, onProgress() {} };
  return { stored, remember, keep, publish, send: () => upload(new File(['with a name in it'], 'letter.txt'), order) };
}

test('what goes out, and stays on this device, is the cleaned file, encrypted, and its event ends with the room', async () => {
  const { send, stored, remember, keep, publish } = prepare();
  const attachment = await send();
  const [envelope] = stored;
  const { source } = await openEnvelopeBlob(envelope as Blob, attachment.key);
  expect(await source.text()).toBe('clean');
  expect(remember).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ sha256: attachment.sha256 }));
  expect(keep).toHaveBeenCalledExactlyOnceWith(attachment.sha256, envelope);
  const [event] = publish.mock.lastCall ?? [];
  expect([event?.id, event && tagValue(event, 'expiration')]).toEqual([attachment.event, String(ENDS_AT)]);
});

test('a file whose event no relay takes is whole without it', async () => {
  const { send, publish } = prepare();
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  publish.mockRejectedValueOnce(new Error('every relay rejected the event'));
  expect(await send()).not.toHaveProperty('event');
});

test('nothing goes to a server that was given up meanwhile, and what may lie on one is remembered', async () => {
  const without = prepare({ allows: false });
  await expect(without.send()).rejects.toThrow('File uploads are off on this device.');
  expect(without.stored).toHaveLength(0);

  const broken = prepare({ answers: false });
  await expect(broken.send()).rejects.toThrow('Could not reach files.example.');
  expect(broken.remember).toHaveBeenCalledOnce();
});
