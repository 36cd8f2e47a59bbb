/*
 * Uses the published global object as a foreign script would, with real sockets between a signer,
 * a remote signer and two relays. Connecting goes through the first link and ends on the second
 * relay, because the remote signer answers the question about relays with that one alone. The
 * tests then look at what the script gets to keep, which steps it is told of, and when a guarded
 * request is sent or refused.
 */
import { expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../lib/flow/clock.ts';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { startRelay } from '../../testing/relay.ts';
import { RemoteSigner } from '../../testing/remote-signer.ts';
import type { CallerGuard, CallerSigner } from './caller-signer.ts';
import { publishObrin } from './global-object.ts';
import { APART, PUBKEY_1, PUBKEY_2, SECRET_1 } from './login-fixture.ts';
import type { NostrConnectStatus } from './remote/remote-types.ts';

type Published = { createBunkerSigner(options: object): Promise<CallerSigner> };

/** A script that is no part of the page has connected a remote signer, which then moved to another relay. */
async function connect() {
  const [first, second] = [await startRelay(), await startRelay()];
  const remote = await new RemoteSigner({
    relays: [first.url, second.url],
    personKey: SECRET_1,
    // Other methods get undefined here, which leaves their answer to the remote signer itself.
    play: ({ method }) => (method === 'switch_relays' ? { result: JSON.stringify([second.url]) } : undefined),
  }).start();
  // A fresh host for each connection, so that nothing is published on the real global object.
  const host: { Obrin?: Published } = {};
  publishObrin({
    ...APART,
    host: host as never,
    appName: 'Quendle',
    storage: createMemoryStore(),
    clock: systemClock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url),
    dialog: async () => null,
  });
  const statuses: NostrConnectStatus[] = [];
  const clientSecretKey = new Uint8Array(32).fill(9);
  const onStatus = (status: NostrConnectStatus) => statuses.push(status);
  // The spaces around the link are deliberate: `bunkerUri` is expected without them.
  const signer = await (host.Obrin as Published).createBunkerSigner({
    uri: ` ${remote.link} `,
    clientSecretKey,
    onStatus,
  });
  // The signer is closed first and the relays last, so neither end loses its relay while it is
  // still closing.
  onTestFinished(async () => {
    await signer.close();
    await remote.close();
    await Promise.all([first.close(), second.close()]);
  });
  return { signer, remote, second, clientSecretKey, statuses };
}

test('a script can keep how its remote signer is found again, and hears each step with its request', async () => {
  const { signer, remote, second, clientSecretKey, statuses } = await connect();
  expect(signer).toMatchObject({ pubkey: PUBKEY_1, bunkerUri: remote.link, clientSecretKey });
  // The link for coming back names the relay moved to, directly followed by the secret, while
  // `bunkerUri` remains the link that was given.
  expect(signer.reconnectBunkerUri).toContain(`${remote.pubkey}?relay=${encodeURIComponent(second.url)}&secret=`);

  const steps = statuses.filter(({ method }) => method === 'connect');
  expect(steps.map(({ type }) => type)).toEqual(['request-sent', 'response-received']);
  // One distinct id over both steps: a script can match a response to its request by it.
  expect(new Set(steps.map(({ requestId }) => requestId)).size).toBe(1);
  expect(steps[0]).toMatchObject({
    signerPubkey: remote.pubkey,
    clientPubkey: expect.stringMatching(/^[0-9a-f]{64}$/),
    relays: expect.arrayContaining([second.url]),
    timestamp: expect.any(Number),
  });
});

test('a guarded request leaves by the sockets that the script names, as long as it wants the answer', async () => {
  const { signer } = await connect();
  const opened: string[] = [];
  // Notes each address it is opened for, which shows that the request left by this class and not
  // by the `openSocket` given at publishing.
  class Carrier extends WebSocket {
    constructor(url: string) {
      super(url);
      opened.push(url);
    }
  }
  const guard = { start: <T>(run: () => Promise<T>) => run(), current: () => true, websocketImplementation: Carrier };
  const signed = await signer.nip46?.signEventGuarded({ kind: 1, content: 'Hello' }, guard);
  // The template has no tags; the signed event carries an empty list.
  expect(signed).toMatchObject({ pubkey: PUBKEY_1, content: 'Hello', tags: [] });
  expect(opened).toHaveLength(1);
  // NIP-44 derives the same key from either side of a pair, so the person can also read back what
  // they encrypted for the other.
  const payload = await signer.nip46?.encryptNip44Guarded(PUBKEY_2, 'for two', guard);
  expect(await signer.nip46?.decryptNip44Guarded(PUBKEY_2, String(payload), guard)).toBe('for two');

  // `current` still says true here. What makes the request outdated is that the socket class is
  // exchanged in `start`, after the call was made and before it runs.
  const replacing: CallerGuard = {
    ...guard,
    start(run) {
      Object.assign(replacing, { websocketImplementation: WebSocket });
      return run();
    },
  };
  const refused = signer.nip46?.signEventGuarded({ kind: 1, content: 'No' }, replacing);
  await expect(refused).rejects.toThrow('nip46-request-no-longer-current');
  // The type demands a socket class, hence the cast. Without one the request fails and does not
  // fall back to the page's own sockets.
  const none = { ...guard, websocketImplementation: undefined } as unknown as CallerGuard;
  await expect(signer.nip46?.signEventGuarded({ kind: 1, content: 'No' }, none)).rejects.toThrow('publish-failed');
});
