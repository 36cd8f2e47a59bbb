/*
 * Runs the bunker signer over WebSockets and the system clock, against a relay started once for
 * all tests and a `RemoteSigner` that plays the person's signer. The two meet in one of two ways:
 * the program opens the signer's link, or the signer scans the program's. Each test starts remote
 * signers of its own, and whatever passes through `signerThat` or `closing` is closed when the
 * test ends, also when it fails. With `play` a test puts its own replies in place of the usual
 * ones.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { startRelay } from '../../../testing/relay.ts';
import { RemoteSigner, type RemoteSignerOptions } from '../../../testing/remote-signer.ts';
import { PUBKEY_1, PUBKEY_2, SECRET_1 } from '../login-fixture.ts';
import type { Signer } from '../signer.ts';
import { createBunkerSigner, createBunkerSignerFromNostrConnect, reconnectBunkerSigner } from './bunker-signer.ts';
import type { NostrConnectStatus } from './remote-types.ts';
import { buildNostrConnectUri } from './signer-links.ts';

let relay: Awaited<ReturnType<typeof startRelay>>;
beforeAll(async () => {
  relay = await startRelay();
});
afterAll(() => relay.close());

/**
 * Fixed, so that the pairing test can work out the public key for its link, and a second
 * connection comes from the same program as the first.
 */
const clientSecretKey = new Uint8Array(32).fill(9);
const openSocket = (url: string) => new WebSocket(url);
const options = { clientSecretKey, relays: { openSocket, clock: systemClock, random: Math.random } };

async function signerThat(needs: Partial<RemoteSignerOptions> = {}): Promise<RemoteSigner> {
  // `needs` comes after the defaults, so a test can name other relays.
  const signer = await new RemoteSigner({ relays: [relay.url], personKey: SECRET_1, ...needs }).start();
  onTestFinished(() => signer.close());
  return signer;
}

/**
 * Returns the signer, so that it can wrap the call that makes one. A test may close it earlier as
 * well: `close` then runs twice.
 */
function closing(signer: Signer): Signer {
  onTestFinished(() => signer.close());
  return signer;
}

const EVENT = { kind: 1, created_at: 0, tags: [['t', 'one']], content: 'Hello' };

test('a signer that is connected by its link signs and encrypts as the person', async () => {
  const remote = await signerThat();
  // The space in front is deliberate: the connection has to hold the link without it.
  const signer = closing(await createBunkerSigner(` ${remote.link}`, { ...options, appName: 'Quendle' }));
  expect(signer).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker', connection: { bunkerUri: remote.link } });
  expect(await signer.signEvent(EVENT)).toMatchObject({ ...EVENT, pubkey: PUBKEY_1 });
  const payload = await signer.nip44?.encrypt(PUBKEY_2, 'for two');
  // Both calls name the other person as the peer. NIP-44 derives the same key for both sides, so
  // the writer can read the text again.
  expect(await signer.nip44?.decrypt(PUBKEY_2, String(payload))).toBe('for two');

  await signer.close();
  await expect(signer.signEvent(EVENT)).rejects.toThrow('this signer is not open anymore');
});

test('a signer may send the person to a web page before it lets a program in', async () => {
  // Replaced at once, since a promise runs its executor before the next statement.
  let approve = () => {};
  const approved = new Promise<void>((resolve) => {
    approve = resolve;
  });
  const remote = await signerThat({
    // The address travels in the `error` field, with `auth_url` as the result. The proper reply to
    // `connect` is held back until the page was approved; returning nothing then leaves that reply
    // to the `RemoteSigner`.
    async play({ method }, reply) {
      if (method !== 'connect') return;
      await reply({ result: 'auth_url', error: 'https://signer.example/approve' });
      await approved;
    },
  });
  const signer = createBunkerSigner(remote.link, {
    ...options,
    // Any other address approves nothing, and the connection would never be made.
    onauth: (url) => url === 'https://signer.example/approve' && approve(),
  });
  expect(closing(await signer).pubkey).toBe(PUBKEY_1);
});

test('after a restart the signer is found again, whether it ignores the used link or the unknown program', async () => {
  const remote = await signerThat();
  await (await createBunkerSigner(remote.link, options)).close();
  closing(await reconnectBunkerSigner(remote.link, options));

  // This one was never connected, so it does not know the program. The count below shows that it
  // was asked for the person's key twice before the signer was ready.
  const forgetful = await signerThat();
  expect(closing(await reconnectBunkerSigner(forgetful.link, options)).pubkey).toBe(PUBKEY_1);
  expect(forgetful.asked.filter((method) => method === 'get_public_key')).toHaveLength(2);
});

test('only the signer that read our link is taken, however many answer', async () => {
  const steps: string[] = [];
  const onStatus = ({ type }: NostrConnectStatus) => steps.push(type);
  const clientPubkey = publicKeyOf(clientSecretKey);
  const link = buildNostrConnectUri({ clientPubkey, secret: 'right', relays: [relay.url] });
  const paired = createBunkerSignerFromNostrConnect(link, { ...options, onStatus });
  // The signer scans only once the program is on the relay, so its answer does not come before
  // anybody listens.
  await expect.poll(() => steps).toContain('relay-connected');

  await (await signerThat()).scan(link, 'wrong');
  await expect.poll(() => steps).toContain('signer-seen');
  // Waiting for `signer-seen` first gives this line its meaning: the wrong answer has arrived by
  // now and was not taken.
  expect(steps).not.toContain('response-received');
  const remote = await signerThat();
  await remote.scan(link);
  const signer = closing(await paired);
  // The link that is kept names the second signer, not the first one that answered.
  expect(signer.connection?.bunkerUri).toContain(`bunker://${remote.pubkey}?`);
  expect(await signer.signEvent(EVENT)).toMatchObject({ pubkey: PUBKEY_1 });
});

test('the program follows its signer to other relays', async () => {
  const other = await startRelay();
  onTestFinished(() => other.close());
  const remote = await signerThat({
    relays: [relay.url, other.url],
    // The new relays come as JSON text within the result. The remote signer listens on both, so it
    // can be reached before and after the move.
    play: ({ method }) => (method === 'switch_relays' ? { result: JSON.stringify([other.url]) } : undefined),
  });
  const signer = closing(await createBunkerSigner(remote.link, options));
  // The old relay is gone from the link: the new one stands right before the secret.
  expect(signer.connection?.bunkerUri).toContain(`?relay=${encodeURIComponent(other.url)}&secret=`);
  expect(await signer.signEvent(EVENT)).toMatchObject({ pubkey: PUBKEY_1 });
});

test('what a signer refuses, or answers with nothing, fails', async () => {
  const remote = await signerThat({
    play: ({ method }) => {
      if (method === 'sign_event') return { error: 'not today' };
      return method === 'nip44_encrypt' ? { result: null } : undefined;
    },
  });
  const signer = closing(await createBunkerSigner(remote.link, options));
  await expect(signer.signEvent(EVENT)).rejects.toThrow('not today');
  // A null result without an error counts as a failure; the caller never gets null for a text.
  await expect(signer.nip44?.encrypt(PUBKEY_2, 'text')).rejects.toThrow('nip46-nip44_encrypt-empty');
  await expect(createBunkerSigner('nonsense', options)).rejects.toThrow('invalid-bunker-uri');
});
