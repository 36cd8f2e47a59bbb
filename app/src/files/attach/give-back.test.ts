import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { sealEnvelope } from '../../../../lib/files/envelope.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createGiveBack } from './give-back.ts';

const ORIGIN = 'https://files.example';

type Case = {
  readonly status?: number;
  /** What this device has put at the file's address. Otherwise the file itself. */
  readonly own?: string | null;
  /** Many servers end the address of an upload with its type. */
  readonly type?: string;
  readonly allows?: boolean;
  /** After the server's first answer. */
  readonly allowsThen?: boolean;
};

test.each<[string, Case, readonly string[]]>([
  ['comes back once, also to a server that calls it gone each time', {}, ['HEAD', 'PUT']],
  ['on a card, which names it without the type that its server adds, comes back', { type: '.bin' }, ['HEAD', 'PUT']],
  ['is not sent where it lies already', { status: 200 }, ['HEAD', 'HEAD']],
  ['is not sent while its server only fails', { status: 503 }, ['HEAD', 'HEAD']],
  ['of somebody else is left to them', { own: null }, []],
  ['of somebody else is left to them, also under the address of an own one', { own: 'ab'.repeat(32) }, []],
  ['stays here when the person sends files elsewhere, or nowhere', { allows: false }, []],
  ['stays here when the person has just turned that off', { allowsThen: false }, ['HEAD']],
])('a file %s', async (_, { status = 404, own, type = '', allows = true, allowsThen = allows }, asked) => {
  const sk = newSecretKey();
  const { envelope, sha256 } = sealEnvelope(new Uint8Array(9), { name: 'a', type: '' });
  const url = `${ORIGIN}/${sha256}`;
  const methods: string[] = [];
  const giveBack = createGiveBack({
    clock: createFakeClock(),
    signal: new AbortController().signal,
    endsAt: null,
    uploads: () => (own === null ? [] : [{ url: url + type, sha256: own ?? sha256 }]),
    allows: vi.fn(() => allowsThen).mockReturnValueOnce(allows),
    sign: (event) => signEvent(event, sk),
    async fetch(_, { method = '' } = {}) {
      methods.push(method);
      return method === 'HEAD' ? new Response(null, { status }) : Response.json({ sha256, url, size: envelope.length });
    },
  });
  for (let opened = 0; opened < 2; opened++) await giveBack({ url, sha256 }, new Blob([envelope]));
  expect(methods).toEqual(asked);
});
