/*
 * Runs the real `Nip46Client` on a fake clock while the test plays both its relay and the signer
 * behind it. `setUp` brings the first connection up and returns helpers that share one list of
 * opened sockets: `published` reads the requests off them, and `answer` opens the request at a
 * given index to learn its id, then sends back a sealed reply. A rejection that is expected later
 * gets its `expect` before the clock moves on.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { conversationKey, openNip44Object } from '../../../lib/crypto/nip44.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { type ScriptedSocket, scriptedSockets } from '../../../testing/scripted-socket.ts';
import { PUBKEY_1, PUBKEY_2, SECRET_1 } from '../login-fixture.ts';
import { Nip46Client } from './nip46-client.ts';
import { sealMessage } from './nip46-messages.ts';
import { remoteSigner } from './remote-signer.ts';
import type { RemoteSignerOptions } from './remote-types.ts';

/**
 * Replacing the first `1` must give the secret of `PUBKEY_2`, because the client drops answers by
 * any other author.
 */
const [client, signer] = [fromHex(SECRET_1), fromHex(SECRET_1.replace('1', '2'))];
const key = conversationKey(client, PUBKEY_2);

test('a request stands on the wire as other makers read it', () => {
  const request = { id: 'abc-1', method: 'get_public_key', params: [] };
  const keys = { secretKey: client, peer: PUBKEY_2, conversationKey: key };
  // The fixed nonce and time make the event id repeatable. That id is a hash over author, time,
  // kind, tags and content, so even another field order in the JSON would change it.
  const event = sealMessage(request, keys, 1_700_000_000, new Uint8Array(32).fill(7));
  expect(event.id).toBe('da482cdf245110970526f6cafe4df98c2e9dcc7ef02107f3cd007b00bee44604');
});

/** A client whose relay and signer the test plays. */
async function setUp(options: Partial<RemoteSignerOptions> = {}) {
  const clock = createFakeClock();
  const { opened, openSocket } = scriptedSockets();
  // A fixed 0.5 reads `0.i` in base 36, so the request ids become `i-1`, `i-2` and so on.
  const relays = { clock, openSocket, random: () => 0.5 };
  const pointer = { pubkey: PUBKEY_2, relays: ['wss://r.example'] };
  const asking = new Nip46Client(pointer, { clientSecretKey: client, relays, ...options });
  onTestFinished(() => asking.close());
  const latest = () => opened.at(-1) as ScriptedSocket;
  latest().open();
  latest().say('EOSE', latest().request);
  await clock.pass(1_000);

  // Goes by the order in which sockets were opened. An event sent again on a second socket counts
  // twice.
  const published = (): NostrEvent[] => opened.flatMap((socket) => socket.all('EVENT').map(([, event]) => event));
  const say = (event: NostrEvent) => latest().say('EVENT', latest().request, event);
  const answer = (request: number, reply: { result?: string; error?: string }) => {
    const id = String(openNip44Object(published()[request]?.content ?? '', key)?.id);
    const keys = { secretKey: signer, peer: PUBKEY_1, conversationKey: key };
    say(sealMessage({ id, ...reply }, keys, nowSeconds(clock)));
  };
  return { clock, asking, opened, openSocket, latest, published, say, answer };
}

test('answers find their requests in any order, also when the relay says nothing about taking them', async () => {
  const { clock, asking, latest, published, answer } = await setUp();
  const [one, two] = [asking.request('ping', []), asking.request('logout', [])];
  await clock.pass(4_400);
  // The relay is alive, it only never acknowledges.
  latest().say('EOSE', 'nothing');
  // That makes 12.4 seconds, still short of the default limit of 15.
  await clock.pass(8_000);
  expect(published()).toHaveLength(2);
  answer(1, { result: 'ack' });
  answer(0, { result: 'pong' });
  expect(await Promise.all([one, two])).toEqual(['pong', 'ack']);
});

test('a request that was lost with its connection is sent again on the next one', async () => {
  const { clock, asking, opened, latest, published, answer } = await setUp();
  const asked = asking.request('ping', []);
  await clock.pass(7_000);
  expect(opened.length).toBeGreaterThan(1);
  latest().open();
  await clock.pass(0);
  // The same id twice means the sealed event itself was repeated: sealing anew would draw another
  // nonce and so give another id.
  expect(published().map(({ id }) => id)).toEqual([published()[0]?.id, published()[0]?.id]);
  answer(1, { result: 'pong' });
  expect(await asked).toBe('pong');
});

test('a relay cannot answer in the signer’s place', async () => {
  const { clock, asking, published, say } = await setUp();
  // This method may be answered with an empty text. The request's own content opens to an id
  // without a result, so if the client took the altered event below, the request would resolve
  // with an empty text instead of timing out.
  const asked = expect(asking.request('nip04_decrypt', [])).rejects.toThrow('nip46-nip04_decrypt-timeout');
  await clock.pass(0);
  const [request] = published() as [NostrEvent];
  say(request);
  // Id and signature are still those of the original, which the new author and tags no longer fit.
  say({ ...request, pubkey: PUBKEY_2, tags: [['p', PUBKEY_1]] });
  await clock.pass(15_000);
  await asked;
});

test('a signer may send the person to a web page first, and then has five minutes', async () => {
  const onauth = vi.fn();
  const { clock, asking, answer } = await setUp({ onauth });
  const asked = asking.request('sign_event', []);
  await clock.pass(0);
  // The first challenge replaces the 15 seconds by 300. The second neither shows a page nor
  // restarts that time.
  for (const path of ['one', 'two']) answer(0, { result: 'auth_url', error: `https://signer.example/${path}` });
  expect(onauth.mock.calls).toEqual([['https://signer.example/one']]);
  await clock.pass(299_000);
  answer(0, { result: 'signed' });
  expect(await asked).toBe('signed');

  const unsafe = expect(asking.request('sign_event', [])).rejects.toThrow('nip46-auth-url-invalid');
  await clock.pass(0);
  answer(1, { result: 'auth_url', error: 'javascript:alert(1)' });
  await unsafe;
});

test('a guarded request leaves by the caller’s own sockets, and only while the caller is current', async () => {
  const { clock, asking, openSocket, latest, published, answer, opened } = await setUp();
  const guard = { current: vi.fn(() => true), openSocket };
  const main = latest();
  const asked = asking.request('sign_event', [], { guard });
  // The guarded request dials its own socket before its first await, so `latest()` is already that
  // one.
  latest().open();
  latest().say('OK', published()[0]?.id, true, '');
  expect([main.all('EVENT'), published().length]).toEqual([[], 1]);
  // Answers still come over the client's own subscription. Putting its socket last makes `answer`
  // speak there, and as it carried no event, the indexes of `published` stay the same.
  opened.push(main);
  answer(0, { result: 'signed' });
  expect(await asked).toBe('signed');

  const overtaken = expect(asking.request('sign_event', [], { guard })).rejects.toThrow('no-longer-current');
  // The guard was current when the request was made but is not when the socket opens: the event is
  // held back, and the look every 25 ms ends the request.
  guard.current.mockReturnValue(false);
  latest().open();
  await clock.pass(25);
  await overtaken;
  expect(published()).toHaveLength(1);
});

test('closing ends whatever is still asked', async () => {
  const { asking } = await setUp();
  const asked = [1, 2, 3].map(() => expect(asking.request('ping', [])).rejects.toThrow('bunker-closed'));
  asking.close();
  await Promise.all(asked);
});

test.each([
  ['a pass for a room', KINDS.CREDENTIAL, 60],
  ['a request to join', KINDS.INVITATION_REQUEST, 90],
  ['anything else', 1, 15],
])('people get time to find their phone: %s', async (_, kind, seconds) => {
  const { clock, asking, latest, published } = await setUp();
  const { signEvent } = remoteSigner({ client: asking, pubkey: PUBKEY_1, link: '', clientSecretKey: client });
  const failed = vi.fn();
  signEvent({ kind, created_at: 0, tags: [], content: '' }).catch(failed);
  latest().say('OK', published()[0]?.id, true, '');
  // Stops one millisecond short of the limit, so that a limit that is too short shows as well as
  // one that is too long.
  await clock.pass(seconds * 1000 - 1);
  expect(failed).not.toHaveBeenCalled();
  await clock.pass(1);
  expect(failed).toHaveBeenCalledExactlyOnceWith(new Error('nip46-sign_event-timeout'));
});
